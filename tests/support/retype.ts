import type { Locator, Page } from 'puppeteer-core';

/**
 * Replaces the text of a field as a person does, by selecting it and typing. A locator's own `fill` empties the
 * field without an event, so that a form that is drawn again before the first key puts the old text back.
 */
export async function retype(page: Page, field: Locator<Element>, text: string): Promise<void> {
  await field.click();
  await page.keyboard.down('Control');
  await page.keyboard.press('KeyA');
  await page.keyboard.up('Control');
  await page.keyboard.type(text);
}
