import axe from 'axe-core';
import type { Page } from 'puppeteer-core';

/** A theme gives colours alone, so that in the second one nothing else can be found that the first has not shown. */
const COLOUR_RULES = ['color-contrast', 'link-in-text-block'];

/** Fails when axe finds something serious or critical on what the window shows, in either theme. */
export async function expectAccessible(page: Page): Promise<void> {
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(axe.source);
  const findings = await page.evaluate(async (colourRules) => {
    const { axe: judge } = window as unknown as { axe: typeof axe };
    const { classList } = document.documentElement;
    const wasDark = classList.contains('dark');
    const found: string[] = [];
    for (const theme of ['light', 'dark']) {
      classList.toggle('dark', theme === 'dark');
      for (const animation of document.getAnimations()) {
        // Colours are judged where they come to rest; a spinner never does.
        if (animation.effect?.getComputedTiming().endTime !== Infinity) animation.finish();
      }
      const { violations } = await judge.run({
        resultTypes: ['violations'],
        ...(theme === 'dark' && { runOnly: { type: 'rule', values: colourRules } }),
      });
      for (const { id, nodes } of violations) {
        for (const { impact, html, failureSummary } of nodes) {
          if (impact === 'serious' || impact === 'critical') {
            found.push(`${id} (${theme}): ${html.slice(0, 200)}\n${failureSummary}`);
          }
        }
      }
    }
    classList.toggle('dark', wasDark);
    return found;
  }, COLOUR_RULES);
  if (findings.length > 0) throw new Error(`Not accessible at ${page.url()}:\n\n${findings.join('\n\n')}`);
}
