import './drawAtOnce.ts';
import { toast } from 'sonner';
import { afterEach, beforeEach, vi } from 'vitest';
import { cleanup } from 'vitest-browser-react';
import '#renderer/styles.css';
import { resetStores } from './resettingStores.ts';
import './setupPage.ts';

/** Takes away what was drawn, or stored, such as the workspace that was open. */
async function clearPage() {
  await cleanup();
  localStorage.clear();
  sessionStorage.clear();
}

// Files share a page, which loads the window once for all of them. Each finds it as the first one did.
await clearPage();
vi.useRealTimers();
document.body.replaceChildren();
resetStores();
for (const element of [document.documentElement, document.body]) element.removeAttribute('style');

// The module cleans up by itself, but only for the first of the files that share a page.
beforeEach(clearPage);

// A toast would lie over what the next test clicks, and stay for as long as the pointer is on it.
afterEach(() => void toast.dismiss());
