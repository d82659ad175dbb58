import { isRecord } from '../isRecord.ts';
import type { SideEffectType } from '../schemas/toolContract.ts';
import { bareToolName } from '../toolNames.ts';

/** The browser's own name of a tool, with or without a connection's prefix; undefined for other tools. */
export function bareBrowserToolName(name: string): string | undefined {
  const bare = bareToolName(name);
  return /^browser_[a-z_]+$/.test(bare) ? bare : undefined;
}

export const isBrowserToolName = (name: string): boolean => bareBrowserToolName(name) !== undefined;

/** Whether a text that an agent types stands for a saved sign-in, so that it must not be shown as typed. */
export const isCredentialPlaceholder = (text: string): boolean =>
  /^\{\{credential:[^{}\s]+\}\}$/.test(text.trim());

export const BROWSER_READ_ONLY_TOOLS: ReadonlySet<string> = new Set([
  'browser_snapshot',
  'browser_take_screenshot',
  'browser_wait_for',
  'browser_console_messages',
  'browser_network_requests',
]);

const ACTING_TOOLS: ReadonlySet<string> = new Set([
  'browser_navigate',
  'browser_navigate_back',
  'browser_click',
  'browser_hover',
  'browser_drag',
  'browser_type',
  'browser_fill_form',
  'browser_select_option',
  'browser_press_key',
  'browser_file_upload',
  'browser_handle_dialog',
  'browser_tabs',
  'browser_resize',
  'browser_close',
]);

/** They run script, show cookies and request bodies, or act where the policy cannot follow. */
export const BROWSER_EXCLUDED_TOOLS: ReadonlySet<string> = new Set([
  'browser_evaluate',
  'browser_run_code',
  'browser_run_code_unsafe',
  'browser_drop',
  'browser_find',
  'browser_network_request',
  'browser_emulate_media',
  'browser_install',
]);

export const isBrowserActingTool = (name: string): boolean => ACTING_TOOLS.has(bareToolName(name));

/** Only these reach the browser: a tool that a newer library brings stays out until it is listed. */
export const isOfferedBrowserTool = (bareName: string): boolean =>
  ACTING_TOOLS.has(bareName) || BROWSER_READ_ONLY_TOOLS.has(bareName);

export const browserToolSideEffect = (name: string): SideEffectType | undefined =>
  isBrowserActingTool(name) ? 'external_write' : undefined;

export const HAND_OFF_REASONS = ['sign_in', 'code', 'human_check', 'other'] as const;

/** The application answers this one, not the browser. */
export const BROWSER_HAND_OFF_TOOL = {
  name: 'browser_hand_off',
  description:
    'Hand the open page to the person and wait until they are done. Use it when the page needs something only they can give: a sign-in for which no password is saved, a one-time code, or a check that they are human. Open the page first. Never ask for a password or a code in the chat. Afterwards read the page again with browser_snapshot.',
  inputSchema: {
    type: 'object',
    properties: {
      reason: { type: 'string', enum: [...HAND_OFF_REASONS], description: 'What the page asks for.' },
      message: {
        type: 'string',
        description: 'One sentence that tells the person what to do, such as "Sign in to your bank."',
      },
    },
    required: ['reason', 'message'],
  },
};

/** What a snapshot calls an element: `e6`, or `f1e2` inside a frame. The library takes anything else for a selector. */
export const isElementRef = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= 32 && /^(f\d+)?e\d+$/.test(value);

/** The element that a call, or one field of a form, acts on; of a drag, the one that is pressed. */
export function refOf(args: unknown): string | undefined {
  const ref = isRecord(args) ? (args.target ?? args.startTarget) : undefined;
  return isElementRef(ref) ? ref : undefined;
}

export const formFields = (args: Record<string, unknown>): Record<string, unknown>[] =>
  Array.isArray(args.fields) ? args.fields.map((field) => (isRecord(field) ? field : {})) : [];

/** They go by position, and a field without a name gives an empty text. */
export const formFieldNames = (args: Record<string, unknown>): string[] =>
  formFields(args).map(({ name }) => (typeof name === 'string' ? name : ''));

/** Whether the call loads the address in its `url`, as a new tab can too. */
export const opensAddress = (bareName: string, args: Record<string, unknown>): boolean =>
  bareName === 'browser_navigate' ||
  (bareName === 'browser_tabs' && args.action === 'new' && args.url !== undefined && args.url !== '');
