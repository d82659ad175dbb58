import type { JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js';
import { formFields, redactSecrets, refOf, rewrittenByPages, type McpHooks } from '#shared/browser/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { AgentBrowser } from './AgentBrowser.ts';
import { firstLine } from './helpers.ts';
import { byRef, concealPasswords, describeFocus, describeRef, isPasswordRef } from './readPage.ts';

/** A page can fill its password fields with ever new values; those must not push out what the agent typed. */
const MAX_SEEN_PASSWORDS = 200;
const CLEAR_TIMEOUT_MS = 5_000;

const hasText = (item: unknown): item is { type: 'text'; text: string } =>
  isRecord(item) && item.type === 'text' && typeof item.text === 'string' && item.text !== '';

const readablePages = (browser: AgentBrowser) => browser.pages().filter((page) => !browser.showsDialog(page));

/** A password is masked only while it is whole, so an agent may replace one but never edit it. Answers a refusal. */
export async function keepPasswordsWhole(
  browser: AgentBrowser,
  tool: string,
  args: Record<string, unknown>,
): Promise<string | undefined> {
  const page = browser.toolPage();
  if (!page || browser.showsDialog(page)) return undefined;
  const ref = refOf(args);
  if (tool === 'browser_type' && args.slowly && ref && (await describeRef(page, ref))?.type === 'password') {
    // Key by key it would be typed into what stands there.
    return byRef(page, ref)
      .fill('', { timeout: CLEAR_TIMEOUT_MS })
      .then(() => undefined, firstLine);
  }
  if (tool !== 'browser_press_key') return undefined;
  const key = String(args.key).replace(/^(?:(?:Shift|Control|ControlOrMeta|Alt|Meta)(?:Left|Right)?\+)+/, '');
  // Each would go down, the later ones on an element that nobody has looked at.
  if (/.\+/s.test(key)) return 'Press one key at a time, with or without Shift, Control, Alt or Meta.';
  if (['Enter', 'Tab', 'Escape'].includes(key)) return undefined;
  await concealPasswords([page]);
  const focus = await describeFocus(page);
  if (!focus) return 'The page does not answer. Read it again.';
  return focus.type === 'password' ? 'A password cannot be edited with keys. Type it anew.' : undefined;
}

/** Keeps passwords out of the tools' results: a snapshot shows a field's value, and an action the code it ran. */
export function passwordHooks(browser: AgentBrowser): Required<McpHooks> {
  const typedPasswords = new Set<string>();
  /** Also what the person typed. Kept, since a page may reveal the field later, or be too busy to be asked. */
  let seenPasswords = new Set<string>();

  async function noteTyping(message: JSONRPCMessage): Promise<void> {
    if (!('method' in message) || message.method !== 'tools/call') return;
    const { name, arguments: args } = message.params ?? {};
    if (!isRecord(args)) return;
    if (name === 'browser_type') await rememberPassword(args, args.text);
    if (name === 'browser_fill_form') {
      await Promise.all(formFields(args).map((field) => rememberPassword(field, field.value)));
    }
  }

  async function rememberPassword(field: Record<string, unknown>, value: unknown): Promise<void> {
    if (typeof value !== 'string') return;
    const page = browser.toolPage();
    const ref = refOf(field);
    const isCalledOne = typeof field.name === 'string' && /password/i.test(field.name);
    if (isCalledOne || (page && ref && (await isPasswordRef(page, ref)))) typedPasswords.add(value);
  }

  async function hidePasswords(message: JSONRPCMessage): Promise<JSONRPCMessage> {
    if (!('result' in message)) return message;
    const { content } = message.result;
    if (!Array.isArray(content) || !content.some(hasText)) return message;

    const current = await concealPasswords(readablePages(browser));
    const secrets = new Set([...seenPasswords, ...current]);
    seenPasswords = new Set([...secrets].slice(-MAX_SEEN_PASSWORDS));
    const forms = [...secrets.union(typedPasswords)].flatMap((secret) => [
      secret,
      ...rewrittenByPages(secret),
    ]);
    const hidden = content.map((item: unknown) =>
      hasText(item) ? { ...item, text: redactSecrets(item.text, forms) } : item,
    );
    return { ...message, result: { ...message.result, content: hidden } };
  }

  return { incoming: noteTyping, outgoing: hidePasswords };
}
