import type { Page } from 'puppeteer-core';

/** Leads to an address of the window's own as a link there does. To load the window anew takes ten times as long. */
export const openScreen = (page: Page, address: string): Promise<void> =>
  page.evaluate((to) => {
    history.pushState(null, '', to);
    dispatchEvent(new PopStateEvent('popstate'));
  }, address);
