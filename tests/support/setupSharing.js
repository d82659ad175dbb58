// Runs anew for each test file, which is why it is plain JavaScript: see `setupLoading.js`. What it imports runs once.
import { afterAll } from 'vitest';

await import('./setupLoading.js');
const { forgetRemembered } = await import('./forgetRemembered.js');
await import('./setup.ts');
const { resetProcess } = await import('./resetProcess.ts');

afterAll(() => {
  forgetRemembered();
  resetProcess();
});
