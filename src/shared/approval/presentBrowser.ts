import { bareBrowserToolName, isCredentialPlaceholder, opensAddress } from '../browser/tools.ts';
import { BROWSER_INTEGRATION_ID } from '../integrationTemplate.ts';
import { textOf } from '../isRecord.ts';
import { hostOfUrl } from '../webHosts.ts';
import type {
  ApprovalPresentation,
  ApprovalPresentationInput,
  BrowserActionName,
} from './approvalPresentation.ts';

interface Action {
  title: string;
  consequence: string;
  confirmLabel: string;
  action: BrowserActionName;
  host?: string;
  text?: string;
}

/** What the agent is about to do in the browser, with what was really typed kept out where it is a secret. */
export function presentBrowser(input: ApprovalPresentationInput): ApprovalPresentation | undefined {
  if (input.integrationId !== BROWSER_INTEGRATION_ID) return undefined;
  const action = describe(input);
  if (!action) return undefined;

  const { allowedHosts = [], offSiteHost } = input;
  const { title, consequence, confirmLabel, ...detail } = action;
  const real = textOf(input.elementName);
  const where = allowedHosts.length > 0 ? `allowed: ${allowedHosts.join(', ')}` : 'no allowed websites set';
  return {
    version: 1,
    kind: 'browser',
    recognized: true,
    title,
    consequence,
    confirmLabel,
    destination: `Tavrin's browser · ${where}`,
    browser: {
      ...detail,
      allowedHosts,
      ...(offSiteHost ? { offSite: offSiteHost } : {}),
      ...(real !== undefined && real !== textOf(input.args.element) ? { realElement: real } : {}),
    },
  };
}

function describe({ toolName, args, elementName, offSiteHost }: ApprovalPresentationInput) {
  const element = textOf(elementName) ?? textOf(args.element);

  switch (bareBrowserToolName(toolName)) {
    case 'browser_tabs':
    case 'browser_navigate': {
      const url = opensAddress(bareBrowserToolName(toolName) ?? '', args) ? textOf(args.url) : undefined;
      const host = url && hostOfUrl(url);
      return host
        ? ({
            title: `Open ${host}`,
            consequence: `Loads ${url} in Tavrin's browser.`,
            confirmLabel: offSiteHost ? 'Open once' : 'Open page',
            action: 'Open a page',
            host,
          } satisfies Action)
        : undefined;
    }
    case 'browser_click':
      return element
        ? ({
            title: `Click "${element}"`,
            consequence:
              'Clicks this element on the current page. If it submits a form or sends something, that happens.',
            confirmLabel: 'Click',
            action: 'Click',
          } satisfies Action)
        : undefined;
    case 'browser_type': {
      const typed = textOf(args.text);
      return element && typed
        ? ({
            title: `Type into "${element}"`,
            consequence: 'Enters the text shown into the page. Nothing is sent until something is submitted.',
            confirmLabel: 'Type',
            action: 'Type',
            text: isCredentialPlaceholder(typed) ? 'A saved password' : typed,
          } satisfies Action)
        : undefined;
    }
    case 'browser_fill_form': {
      const count = Array.isArray(args.fields) ? args.fields.length : 0;
      return count > 0
        ? ({
            title: `Fill in ${count} ${count === 1 ? 'field' : 'fields'}`,
            consequence:
              'Enters the values you see in the arguments into the page. Nothing is sent until something is submitted.',
            confirmLabel: 'Fill in',
            action: 'Fill in a form',
          } satisfies Action)
        : undefined;
    }
    case 'browser_select_option': {
      const chosen = Array.isArray(args.values) ? args.values.map(String).join(', ') : '';
      return element && chosen
        ? ({
            title: `Choose "${chosen}" in "${element}"`,
            consequence: 'Changes this choice on the current page.',
            confirmLabel: 'Choose',
            action: 'Choose an option',
            text: chosen,
          } satisfies Action)
        : undefined;
    }
    case 'browser_press_key': {
      const key = textOf(args.key);
      return key
        ? ({
            title: `Press ${key}`,
            consequence: 'Sends this key to the current page. Enter can submit a form.',
            confirmLabel: 'Press',
            action: 'Press a key',
            text: key,
          } satisfies Action)
        : undefined;
    }
    case 'browser_file_upload':
      return {
        title: 'Upload a file',
        consequence: 'Sends the named file to the current page.',
        confirmLabel: 'Upload',
        action: 'Upload a file',
      } satisfies Action;
    default:
      return undefined;
  }
}
