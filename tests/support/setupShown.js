// Keeps what the window shows when a test fails, for the last lines of the run: on a machine where it failed for once,
// nobody could look. Runs anew for each test file, which is why it is plain JavaScript: see `setupLoading.js`.
import { afterEach } from 'vitest';

const { whatWindowShows } = await import('./shownWindow.ts');

// Not when it is told of the failure: by then the test has stopped its application.
afterEach(async ({ task }) => {
  if (task.result?.state === 'fail') task.meta.shown = await whatWindowShows();
});
