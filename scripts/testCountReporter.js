import { writeFileSync } from 'node:fs';

/** Leaves the counts of a run, and what failed in it, for the script that started it. */
export default class TestCountReporter {
  onTestRunEnd(modules, errors) {
    const counts = { passed: 0, failed: errors.length, skipped: 0 };
    const failures = errors.map((error) => describe('Outside the tests', [error]));
    const failedFiles = new Set();
    for (const module of modules) {
      const before = counts.failed;
      for (const test of module.children.allTests()) {
        const { state, errors: reasons } = test.result();
        counts[state === 'passed' || state === 'failed' ? state : 'skipped'] += 1;
        if (state === 'failed')
          failures.push(
            describe(`${module.relativeModuleId} > ${test.fullName}`, reasons, test.meta().shown),
          );
      }
      // A file that could not be loaded, or whose set-up failed, has no test that says so.
      if (module.state() === 'failed' && counts.failed === before) {
        counts.failed += 1;
        failures.push(describe(module.relativeModuleId, module.errors()));
      }
      if (counts.failed > before) failedFiles.add(module.relativeModuleId);
    }
    const report = { ...counts, failures, failedFiles: [...failedFiles], failedOutside: errors.length };
    writeFileSync(process.env.TAVRIN_TEST_COUNTS, JSON.stringify(report));
  }
}

/** `shown`: what stood in the window. */
const describe = (name, reasons = [], shown) => {
  const messages = reasons.map(({ message }) => message?.split('\n', 1)[0].slice(0, 300));
  return [name, ...messages, ...(shown ? [`The window shows ${shown}`] : [])].join('\n    ');
};
