// Keeps what the window shows when a test fails, for the last lines of the run: on a machine where it failed for once,
// nobody could look. Runs anew for each test file, which is why it is plain JavaScript: see `setupLoading.js`.
import { beforeEach } from 'vitest';

const { whatWindowShows } = await import('./shownWindow.ts');

beforeEach(({ task, onTestFailed }) =>
  onTestFailed(async () => void (task.meta.shown = await whatWindowShows())),
);
