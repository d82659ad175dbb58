import { setTimeout as sleep } from 'node:timers/promises';
import type { ElementHandle, Frame, Locator, Page } from 'playwright-core';
import type { ElementDescription } from '#shared/browser/index.ts';
import { describeInPage, effectsInPage } from './describeInPage.ts';
import { within } from './helpers.ts';

/** For one frame; all are asked at once. */
const READ_TIMEOUT_MS = 3_000;

const PASSWORD_FIELD = 'input[type="password" i], input[autocomplete*="password" i]';
const CODE_FIELD = [
  'input[autocomplete="one-time-code" i]',
  ...['otp', '2fa', 'mfa', 'verif', 'passcode', 'captcha'].map((word) => `input[name*="${word}" i]`),
].join();
const HUMAN_CHECK = [
  'iframe[src*="captcha" i]:not([src*="size=invisible"])',
  'iframe[src*="challenges.cloudflare.com"]',
  'iframe[title*="challenge" i]',
  '.cf-turnstile, #challenge-form',
].join();

async function describeHandle(
  handle: ElementHandle<Element>,
  isPointedAt: boolean,
): Promise<ElementDescription> {
  try {
    const [description, effects, frame] = await Promise.all([
      handle.evaluate(describeInPage),
      handle.evaluate(effectsInPage, isPointedAt),
      handle.ownerFrame(),
    ]);
    return { ...description, ...effects, frameUrl: frame?.url() };
  } finally {
    handle.dispose().catch(() => {});
  }
}

/** Fails when the locator finds no element in time, or several. */
export async function describeLocated(locator: Locator, timeout: number): Promise<ElementDescription> {
  return describeHandle(await locator.elementHandle({ timeout }), true);
}

export const byRef = (page: Page, ref: string): Locator => page.locator(`aria-ref=${ref}`);

export function describeRef(page: Page, ref: string): Promise<ElementDescription | null> {
  const locator = byRef(page, ref);
  const describe = async () =>
    (await locator.count()) === 1 ? describeLocated(locator, READ_TIMEOUT_MS) : null;
  return within(READ_TIMEOUT_MS, describe(), null);
}

/** Follows the focus into frames and shadow trees. */
export function describeFocus(page: Page): Promise<ElementDescription | null> {
  const describeIn = async (frame: Frame): Promise<ElementDescription | null> => {
    const handle = await frame.evaluateHandle(() => {
      let focused = document.activeElement;
      while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement;
      return focused;
    });
    const element = handle.asElement();
    if (!element) return null;
    const inner = await element.contentFrame();
    return inner ? describeIn(inner) : describeHandle(element, false);
  };
  return within(READ_TIMEOUT_MS, describeIn(page.mainFrame()), null);
}

export function isPasswordRef(page: Page, ref: string): Promise<boolean> {
  const locator = byRef(page, ref);
  const isPassword = async () =>
    (await locator.count()) === 1 &&
    locator.evaluate((element, selector) => element.matches(selector), PASSWORD_FIELD);
  return within(READ_TIMEOUT_MS, isPassword(), false);
}

interface Found {
  value: string;
  isShown: boolean;
}

/**
 * Runs in the page. Also hides again a password that "Show" has revealed: it would be in the next picture, and could
 * be copied into another field.
 */
function findInPage({ selector, conceals }: { selector: string; conceals: boolean }): Found[] {
  const held = Symbol.for('heldPassword');
  const found: Found[] = [];
  const roots: ParentNode[] = [document];
  for (const root of roots) {
    for (const { shadowRoot } of root.querySelectorAll('*')) if (shadowRoot) roots.push(shadowRoot);
    for (const field of conceals ? root.querySelectorAll('input') : []) {
      if (field.type === 'password') Reflect.set(field, held, field.value);
      else if (field.value && Reflect.get(field, held) === field.value) field.type = 'password';
    }
    for (const element of root.querySelectorAll(selector)) {
      const isShown = element.checkVisibility({ visibilityProperty: true }) && element.clientWidth > 0;
      found.push({ value: element instanceof HTMLInputElement ? element.value : '', isShown });
    }
  }
  return found;
}

/** A frame that cannot be read holds nothing. */
async function findInFrames(frames: Frame[], selector: string, conceals = false): Promise<Found[]> {
  const reads = frames.map((frame) =>
    within(READ_TIMEOUT_MS, frame.evaluate(findInPage, { selector, conceals }), []),
  );
  return (await Promise.all(reads)).flat();
}

/** A frame that has not begun to load, as a lazy one far down, would be waited for in vain. */
const loadedFrames = (page: Page): Frame[] => page.frames().filter((frame) => frame.url() !== '');

export const hasPasswordField = async (page: Page): Promise<boolean> =>
  (await findInFrames(loadedFrames(page), PASSWORD_FIELD)).some(({ isShown }) => isShown);

/**
 * Whether the page asks for something that only the person can give. A page that is too busy to say is waited for, and
 * one that goes away meanwhile fails: neither may pass for a page that asks for nothing.
 */
export async function hasBlocker(page: Page): Promise<boolean> {
  const selector = [PASSWORD_FIELD, CODE_FIELD, HUMAN_CHECK].join();
  const own = page.mainFrame();
  const found = await Promise.all([
    own.evaluate(findInPage, { selector, conceals: false }),
    findInFrames(
      loadedFrames(page).filter((frame) => frame !== own),
      selector,
    ),
  ]);
  return found.flat().some(({ isShown }) => isShown);
}

/** Hides those that were revealed, and answers with all that stand in a field. */
export async function concealPasswords(pages: Page[]): Promise<string[]> {
  const fields = await findInFrames(pages.flatMap(loadedFrames), PASSWORD_FIELD, true);
  return fields.map(({ value }) => value).filter((value) => typeof value === 'string' && value !== '');
}

/** Many pages show only a frame at first, and fetch what they are about. */
const SETTLED_AFTER_MS = 2_000;
const SETTLE_TIMEOUT_MS = 8_000;

/** The page's text once it has stopped changing. Recording and replay both read through this, to compare them. */
export async function readSettledText(page: Page): Promise<{ url: string; text: string }> {
  const deadline = Date.now() + SETTLE_TIMEOUT_MS;
  let read = await readPageText(page);
  while (Date.now() < deadline) {
    await sleep(SETTLED_AFTER_MS);
    const now = await readPageText(page);
    if (now.url === read.url && now.text === read.text) return now;
    read = now;
  }
  return read;
}

/** With the text of its frames. */
async function readPageText(page: Page): Promise<{ url: string; text: string }> {
  const read = (frame: Frame) => frame.evaluate(() => document.body?.innerText ?? '');
  const [main, ...inner] = await Promise.all(
    loadedFrames(page).map((frame) => within(READ_TIMEOUT_MS, read(frame), null)),
  );
  if (typeof main !== 'string') throw new Error('The page could not be read');
  const lines = [main, ...inner].join('\n').split('\n');
  const text = lines.map((line) => line.replace(/\s+/g, ' ').trim()).filter(Boolean);
  return { url: page.url(), text: text.join('\n') };
}
