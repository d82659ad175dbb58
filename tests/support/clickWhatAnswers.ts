import type { Locator, Page } from 'puppeteer-core';

/**
 * Lets each click of a test wait, as a person would, until the control is no longer greyed out. A busy one takes the
 * click and does nothing, and a locator by itself knows only the `disabled` of the very element that it has found.
 */
export function clickWhatAnswers(page: Page): void {
  const locate = page.locator.bind(page) as (selector: string) => Locator<Element>;
  page.locator = ((selector: string) => {
    const found = locate(selector);
    // A locator that scrolls by itself waits in vain for what leaves the page in this moment. A click on that fails at
    // once, so that the locator looks again.
    const answering = found.setEnsureElementIsInTheViewport(false).filter((one) => {
      if (!one.isConnected) return true;
      // Before the locator waits for it to rest: a page that scrolls as well would take it from under the click.
      one.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'instant' });
      return !one.closest(':disabled, [aria-disabled=true], [data-disabled]:not([data-disabled=false])');
    });
    return Object.assign(found, { click: answering.click.bind(answering) });
  }) as Page['locator'];
}
