import type { Locator, Page } from 'puppeteer-core';

/**
 * Lets each click of a test wait, as a person would, until the control is no longer greyed out. A busy one takes the
 * click and does nothing, and a locator by itself knows only the `disabled` of the very element that it has found.
 */
export function clickWhatAnswers(page: Page): void {
  const locate = page.locator.bind(page) as (selector: string) => Locator<Element>;
  page.locator = ((selector: string) => {
    // What leaves the page in this moment would be waited for in vain, here and below. The click scrolls by itself, and
    // fails at once on what is gone, so that the locator looks again.
    const found = locate(selector).setEnsureElementIsInTheViewport(false);
    const answering = found.filter(
      (one) =>
        !one.isConnected ||
        !one.closest(':disabled, [aria-disabled=true], [data-disabled]:not([data-disabled=false])'),
    );
    return Object.assign(found, { click: answering.click.bind(answering) });
  }) as Page['locator'];
}
