import { writeFileSync } from 'node:fs';

/** Leaves the counts of a run for the script that started it. */
export default class TestCountReporter {
  onTestRunEnd(modules, errors) {
    const counts = { passed: 0, failed: errors.length, skipped: 0 };
    for (const module of modules) {
      const before = counts.failed;
      for (const test of module.children.allTests()) {
        const { state } = test.result();
        counts[state === 'passed' || state === 'failed' ? state : 'skipped'] += 1;
      }
      // A file that could not be loaded, or whose set-up failed, has no test that says so.
      if (module.state() === 'failed' && counts.failed === before) counts.failed += 1;
    }
    writeFileSync(process.env.TAVRIN_TEST_COUNTS, JSON.stringify(counts));
  }
}
