import type { Page } from 'puppeteer-core';

const MAX_CHARS = 600;

let page: Page | undefined;

export const showsIn = (window: Page): void => void (page = window);

/** In one line. Undefined where no application runs. */
export async function whatWindowShows(): Promise<string | undefined> {
  if (!page || page.isClosed()) return undefined;
  const text = await page.evaluate(() => `${location.pathname}: ${document.body.innerText}`).catch(String);
  return text.replaceAll(/\s+/g, ' ').slice(0, MAX_CHARS);
}
