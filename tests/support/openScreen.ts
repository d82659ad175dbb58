import type { Page } from 'puppeteer-core';

/** Loads the window anew at one of its own addresses, so that it shows what a test has changed behind its back. */
export async function openScreen(page: Page, address: string): Promise<void> {
  await page.goto(new URL(address, page.url()).href);
}
