import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';

const MAX_CHARS = 600;
const PATIENCE_MS = 10_000;

let page: Page | undefined;

export const showsIn = (window: Page): void => void (page = window);

/** In one line. Undefined where no application runs. */
export async function whatWindowShows(): Promise<string | undefined> {
  if (!page || page.isClosed()) return undefined;
  // The page of an application that the test has stopped answers nothing, not even that it is gone.
  const text = await Promise.race([
    page.evaluate(() => `${location.pathname}: ${document.body.innerText}`).catch(String),
    wait(PATIENCE_MS, 'nothing: it does not answer'),
  ]);
  return text.replaceAll(/\s+/g, ' ').slice(0, MAX_CHARS);
}
