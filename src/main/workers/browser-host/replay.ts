import type { Locator, Page, Request } from 'playwright-core';
import {
  browserActionDecision,
  hashPageText,
  hostOfUrl,
  REPLAY_TEXT_CAP,
  selectedValues,
  stepToPolicyCall,
  type RecipeLocator,
  type RecipeStep,
  type ReplayRequest,
  type ReplayResult,
  type ReplayStopReason,
} from '#shared/browser/index.ts';
import type { AgentBrowser } from './AgentBrowser.ts';
import { firstLine } from './helpers.ts';
import { describeFocus, describeLocated, hasPasswordField, readSettledText } from './readPage.ts';

const STEP_TIMEOUT_MS = 10_000;
const NAVIGATION_TIMEOUT_MS = 30_000;
const NAVIGATION_START_MS = 1_000;
const LOAD_TIMEOUT_MS = 5_000;

/** Runs saved steps without a model, each only if the policy lets it run with nobody present. */
export async function replay(
  browser: AgentBrowser,
  request: ReplayRequest,
  tookOver: AbortSignal,
): Promise<ReplayResult> {
  const { steps, checkpoints, allowed, actOnAllowed, stepTimeoutMs = STEP_TIMEOUT_MS } = request;
  const context = await browser.getContext();
  // The agent goes on in this tab when the replay stops.
  const page = browser.toolPage() ?? (await context.newPage());
  browser.makeActive(page);
  browser.beginWork({ reads: false });

  const hashes: ReplayResult['hashes'] = [];
  const finalUrl = () => (page.isClosed() ? null : page.url());
  for (const [index, step] of steps.entries()) {
    const stop = (reason: ReplayStopReason, error?: string): ReplayResult => ({
      status: 'stopped',
      reason,
      step: index,
      ...(error !== undefined && { error }),
      ran: index,
      hashes,
      finalUrl: finalUrl(),
    });
    try {
      const call = stepToPolicyCall(step, steps[index - 1]);
      // A saved name also finds an element whose name only contains it, so the real one is judged.
      const element =
        'locator' in step ? await describeLocated(locate(page, step.locator), stepTimeoutMs) : null;
      const focus = step.op === 'press' ? await describeFocus(page) : null;
      if (tookOver.aborted) return stop('took_over');
      const currentPageHost = hostOfUrl(page.url());
      const facts = { allowed, actOnAllowed, currentPageHost, element, focus, unattended: true };
      const { decision, reason } = browserActionDecision({ ...call, ...facts });
      if (decision !== 'auto') return stop('policy', reason);

      await runStep(page, step, stepTimeoutMs);
      await page.waitForLoadState('load', { timeout: LOAD_TIMEOUT_MS }).catch(() => {});
      if (await hasPasswordField(page)) return stop('sign_in');
      if (checkpoints.some(({ afterStep }) => afterStep === index)) {
        const { url, text } = await readSettledText(page);
        hashes.push({
          afterStep: index,
          url,
          hash: hashPageText(text),
          text: text.slice(0, REPLAY_TEXT_CAP),
        });
      }
    } catch (error) {
      return tookOver.aborted ? stop('took_over') : stop('failed', firstLine(error));
    }
  }
  return { status: 'completed', ran: steps.length, hashes, finalUrl: finalUrl() };
}

function runStep(page: Page, step: RecipeStep, timeout: number): Promise<unknown> {
  switch (step.op) {
    case 'goto':
      return page.goto(step.url, { waitUntil: 'domcontentloaded', timeout: NAVIGATION_TIMEOUT_MS });
    case 'press':
      return pressKey(page, step.value);
    case 'click':
      return locate(page, step.locator).click({ timeout });
    case 'fill':
      return locate(page, step.locator).fill(step.value ?? '', { timeout });
    case 'select':
      return locate(page, step.locator).selectOption(selectedValues(step.value), { timeout });
  }
}

/** Unlike a click, a key returns before the page that it asks for has come, and the old one would be read. */
async function pressKey(page: Page, key: string): Promise<void> {
  const ofPage = (request: Request) => request.isNavigationRequest() && request.frame() === page.mainFrame();
  const asked = page.waitForRequest(ofPage, { timeout: NAVIGATION_START_MS }).catch(() => null);
  const arrived = page
    .waitForEvent('framenavigated', {
      predicate: (frame) => frame === page.mainFrame(),
      timeout: NAVIGATION_TIMEOUT_MS,
    })
    .catch(() => null);
  await page.keyboard.press(key);
  if (await asked) await arrived;
}

function locate(page: Page, { by, role, value }: RecipeLocator): Locator {
  switch (by) {
    case 'role':
      return page.getByRole(role as Parameters<Page['getByRole']>[0], { name: value });
    case 'label':
      return page.getByLabel(value);
    case 'placeholder':
      return page.getByPlaceholder(value);
    case 'text':
      return page.getByText(value);
    case 'testid':
      return page.getByTestId(value);
  }
}
