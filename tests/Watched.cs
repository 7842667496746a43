using System.Reflection;
using Xunit.Abstractions;
using Xunit.Sdk;

namespace Velmora.Tests;

/// <summary>Runs the tests of all projects. If a test hangs, only that test fails, and the others continue.</summary>
public class Watched(IMessageSink sink) : XunitTestFramework(sink)
{
    /// <summary>Maximum time of a test on the <see cref="FairClock"/>. No working test takes half as long.</summary>
    static readonly TimeSpan maxTestTime = TimeSpan.FromMinutes(5);

    /// <summary>
    /// Runs a test; subclasses can wrap it. Each test has its own thread, so that an endless loop doesn't block the
    /// other tests.
    /// </summary>
    protected virtual Task<RunSummary> Run(Func<Task<RunSummary>> test) =>
        Task.Factory.StartNew(test, TaskCreationOptions.LongRunning).Unwrap();

    protected override ITestFrameworkExecutor CreateExecutor(AssemblyName assembly) =>
        new Executor(this, assembly, SourceInformationProvider, DiagnosticMessageSink);

    sealed class Executor(Watched framework, AssemblyName assembly, ISourceInformationProvider source,
        IMessageSink sink)
        : XunitTestFrameworkExecutor(assembly, source, sink)
    {
        protected override void RunTestCases(IEnumerable<IXunitTestCase> tests, IMessageSink messageSink,
            ITestFrameworkExecutionOptions options) =>
            base.RunTestCases(tests.Select(test => new Test(framework, test)), messageSink, options);
    }

#pragma warning disable xUnit3001                   // the object stays in this process
    sealed class Test(Watched framework, IXunitTestCase test) : LongLivedMarshalByRefObject, IXunitTestCase
    {
        public async Task<RunSummary> RunAsync(IMessageSink sink, IMessageBus bus, object[] arguments,
            ExceptionAggregator aggregator, CancellationTokenSource end)
        {
            var run = framework.Run(() => test.RunAsync(sink, bus, arguments, aggregator, end));
            for (var start = FairClock.Read(); !run.IsCompleted && FairClock.Read() - start < maxTestTime;)
                await Task.WhenAny(run, Task.Delay(100));                   // real time: only the interval of the check
            if (run.IsCompleted) return await run;
            var hangingTest = new XunitTest(test, test.DisplayName);
            decimal time = (decimal)maxTestTime.TotalSeconds;
            bus.QueueMessage(new TestStarting(hangingTest));
            bus.QueueMessage(new TestFailed(hangingTest, time, "", new TimeoutException("the test hangs")));
            bus.QueueMessage(new TestFinished(hangingTest, time, ""));
            return new() { Total = 1, Failed = 1, Time = time };
        }

        public Exception InitializationException => test.InitializationException;
        /// <summary>Each test is a separate collection, so that tests of one class run in parallel, too.</summary>
        public ITestMethod TestMethod { get; } =
            new TestMethod(new TestClass(new SingleTestCollection(test), test.TestMethod.TestClass.Class), test.Method);

        public IMethodInfo Method => test.Method;
        int IXunitTestCase.Timeout => test.Timeout;
        public string DisplayName => test.DisplayName;
        public string SkipReason => test.SkipReason;
        public ISourceInformation SourceInformation
        {
            get => test.SourceInformation;
            set => test.SourceInformation = value;
        }
        public object[] TestMethodArguments => test.TestMethodArguments;
        public Dictionary<string, List<string>> Traits => test.Traits;
        public string UniqueID => test.UniqueID;
        public void Deserialize(IXunitSerializationInfo info) => test.Deserialize(info);
        public void Serialize(IXunitSerializationInfo info) => test.Serialize(info);
    }

    sealed class SingleTestCollection(IXunitTestCase test)
        : TestCollection(test.TestMethod.TestClass.TestCollection.TestAssembly, null, test.DisplayName)
    {
        /// <summary>
        /// 0 for usual tests, 1 for the trait "Long", and more if the trait has a value such as "very".
        /// </summary>
        public int Length { get; } = test.Traits.TryGetValue("Long", out var values) ? 1 + values[0].Length : 0;
    }

    /// <summary>
    /// Starts the tests with the trait "Long" first, so that none of them runs alone at the end. The others run in
    /// random order.
    /// </summary>
    public sealed class LongFirst : ITestCollectionOrderer
    {
        public IEnumerable<ITestCollection> OrderTestCollections(IEnumerable<ITestCollection> tests) =>
            tests.OrderByDescending(static test => (test as SingleTestCollection)?.Length)
                .ThenBy(static _ => Random.Shared.Next());
    }
}
