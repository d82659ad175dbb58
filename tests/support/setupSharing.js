// Runs anew for each test file, which is why it is plain JavaScript: see `setupLoading.js`. What it imports runs once.
import { afterAll, aroundAll } from 'vitest';

await import('./setupLoading.js');
const { forgetRemembered } = await import('./forgetRemembered.js');
await import('./setup.ts');
const { asOneFile } = await import('./lateWork.ts');
const { resetProcess } = await import('./resetProcess.ts');

aroundAll((runTests) => asOneFile(runTests));
afterAll(() => {
  forgetRemembered();
  resetProcess();
});
