// Runs anew for each test file, which is why it is plain JavaScript: see `setupLoading.js`.
import { afterAll } from 'vitest';
import { resetProcess } from './resetProcess.ts';

afterAll(resetProcess);
