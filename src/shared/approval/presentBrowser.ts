/*
 * Turns a pending browser tool call into the card on which the owner approves or refuses it.
 * `describe` picks the title, consequence, button and action by tool name, and `presentBrowser`
 * wraps them with the destination, the known facts and a `browser` block. Undefined from either
 * means that no card is made here, as for another integration, an unknown tool or a call that
 * lacks what its title must name. Text for fields goes through `shownText`, so that a saved
 * password is mentioned but not shown.
 */
import { MASKED_PASSWORD } from '../browser/secrets.ts';
import { bareBrowserToolName, formFields, isCredentialPlaceholder, opensAddress } from '../browser/tools.ts';
import { BROWSER_INTEGRATION_ID } from '../integrationTemplate.ts';
import { textOf } from '../isRecord.ts';
import { hostOfUrl } from '../webHosts.ts';
import {
  requestCard,
  type ApprovalFact,
  type ApprovalPresentation,
  type ApprovalPresentationInput,
  type BrowserActionName,
} from './approvalPresentation.ts';
import { tell } from './knownAct.ts';

/**
 * The first three members go to `requestCard` and `facts` joins the facts of the card. What
 * remains goes into the `browser` block as it is.
 */
interface Action {
  title: string;
  consequence: string;
  confirmLabel: string;
  action: BrowserActionName;
  host?: string;
  text?: string;
  facts?: ApprovalFact[];
}

/** What the agent is about to do in the browser, with what was really typed kept out where it is a secret. */
export function presentBrowser(input: ApprovalPresentationInput): ApprovalPresentation | undefined {
  if (input.integrationId !== BROWSER_INTEGRATION_ID) return undefined;
  const described = describe(input);
  if (!described) return undefined;

  const { allowedHosts = [], offSiteHost, known } = input;
  // Takes out the parts that the card holds itself, so that `detail` keeps `action`, `host` and
  // `text`. A member added to `Action` ends up in the `browser` block unless it is named here too.
  const { title, consequence, confirmLabel, facts = [], ...detail } = described;
  // Set beside the agent's own name for the element further down. With "Delete" here and "Save" in
  // `args.element`, the card gets `realElement: "Delete"`; where both agree, the member is left
  // out.
  const real = textOf(input.elementName);
  const where = allowedHosts.length > 0 ? `allowed: ${allowedHosts.join(', ')}` : 'no allowed websites set';
  return {
    ...requestCard(input, { title, consequence, confirmLabel }),
    destination: `Tavrin's browser · ${where}`,
    facts: [...(known?.about ?? []), ...facts],
    kind: 'browser',
    browser: {
      ...detail,
      allowedHosts,
      ...(offSiteHost ? { offSite: offSiteHost } : {}),
      ...(real !== undefined && real !== textOf(input.args.element) ? { realElement: real } : {}),
    },
  };
}

/** Of a password the owner sees that there is one. */
const shownText = (text: string): string =>
  isCredentialPlaceholder(text) || text.trim() === MASKED_PASSWORD ? 'A saved password' : text;

/** Its value may be changed where it can be read. */
const typedFact = (label: string, value: string, path: (string | number)[]): ApprovalFact => {
  const text = shownText(value);
  // A `path` points at the value in the arguments, while a `text` is only words. "Ada" comes back
  // unchanged and gets its path; a saved password comes back as other words, so the fact carries
  // those and no way to the value.
  return text === value ? { label, path } : { label, text };
};

/**
 * Ends the consequence of typing text and of filling in a form. Emptying a field goes without it.
 */
const ASKS = 'Typing always asks you, also on websites that you allow.';

/**
 * Chooses the words by tool. Clicking, typing and choosing give undefined without an element name,
 * because their titles would not say what is touched; pointing and dragging fall back to general
 * words instead.
 */
function describe({
  toolName,
  args,
  known,
  elementName,
  offSiteHost,
}: ApprovalPresentationInput): Action | undefined {
  // `elementName` goes before the name that the call gives, so a title speaks of the former
  // wherever the two differ.
  const element = textOf(elementName) ?? textOf(args.element);
  // A name that is not a browser tool's becomes an empty text, matches no case and ends at the
  // default.
  const tool = bareBrowserToolName(toolName) ?? '';

  switch (tool) {
    case 'browser_tabs':
    case 'browser_navigate': {
      // Both tools share this case because a tab call can open an address too. `opensAddress`
      // decides whether `url` counts at all, so one that merely stands in the arguments does not
      // make the card speak of opening a page.
      const url = opensAddress(tool, args) ? textOf(args.url) : undefined;
      const host = url && hostOfUrl(url);
      if (host) {
        return {
          title: `Open ${host}`,
          consequence: `Loads ${url} in Tavrin's browser.`,
          confirmLabel: offSiteHost ? 'Open once' : 'Open page',
          action: 'Open a page',
          host,
        };
      }
      // A navigation without a host has nothing to put in its title and gets no card here. Only
      // tab calls go on below.
      if (tool === 'browser_navigate') return undefined;
      const closes = args.action === 'close';
      return {
        title: closes ? 'Close a tab' : 'Change to another tab',
        consequence: closes
          ? 'Closes it in Tavrin’s browser. What was typed there and not sent is lost.'
          : 'Changes only which page the agent sees.',
        confirmLabel: closes ? 'Close tab' : 'Change tab',
        action: 'Change the window',
      };
    }
    case 'browser_navigate_back':
      return {
        title: 'Go back to the page before',
        consequence: 'What was typed on this page and not sent may be lost.',
        confirmLabel: 'Go back',
        action: 'Go back',
      };
    case 'browser_click':
      return element
        ? {
            title: `Click "${element}"`,
            consequence:
              'Clicks this element on the current page. If it submits a form or sends something, that happens.',
            confirmLabel: 'Click',
            action: 'Click',
          }
        : undefined;
    case 'browser_hover':
      return {
        title: `Point at "${element ?? 'an element'}"`,
        consequence: 'Moves the pointer there, which may open a menu. Nothing is pressed.',
        confirmLabel: 'Point at it',
        action: 'Point at an element',
      };
    case 'browser_drag':
      // The thing dragged is named by the first that exists of `elementName`, `args.element` and
      // `args.startElement`. The place it goes to comes from `args.endElement` alone.
      return {
        title: `Drag "${element ?? textOf(args.startElement) ?? 'an element'}" to "${textOf(args.endElement) ?? 'another place'}"`,
        consequence: 'Moves it on the current page. The website may save that at once.',
        confirmLabel: 'Drag',
        action: 'Drag',
      };
    case 'browser_type': {
      const typed = textOf(args.text);
      // Must come before the check of `typed` below: an empty text is falsy, so without this step
      // emptying a field would end as undefined.
      if (element && args.text === '') {
        return {
          title: `Empty the field "${element}"`,
          consequence: 'Takes out what stands there now. Nothing is sent until something is submitted.',
          confirmLabel: 'Empty',
          action: 'Type',
        };
      }
      // The typed text is used twice, as `text` of the `browser` block and as a fact. Both go
      // through `shownText`, so neither shows a saved password.
      return element && typed
        ? {
            title: `Type into "${element}"`,
            consequence: `${args.submit === true ? 'Enters the text shown and sends it off with Enter.' : 'Enters the text shown into the page. Nothing is sent until something is submitted.'} ${ASKS}`,
            confirmLabel: args.submit === true ? 'Type and send' : 'Type',
            action: 'Type',
            text: shownText(typed),
            facts: [typedFact('Text', typed, ['text'])],
          }
        : undefined;
    }
    case 'browser_fill_form': {
      const fields = formFields(args);
      const count = fields.length;
      // A form without fields gets no card. One field reads "Fill in 1 field", three read "Fill in
      // 3 fields".
      return count > 0
        ? {
            title: `Fill in ${count} ${count === 1 ? 'field' : 'fields'}`,
            consequence: `Enters these values into the page. Nothing is sent until something is submitted. ${ASKS}`,
            confirmLabel: 'Fill in',
            action: 'Fill in a form',
            facts: fields.map(({ name, target, value, type }, place) => {
              // A name known for the target goes first, then the name in the call, then the
              // position counted from one, so the third field without a name is "Field 3".
              const label = known?.names?.[String(target)] ?? textOf(name) ?? `Field ${place + 1}`;
              // These hold a state and no text. Both `true` and "true" read as "Yes", and
              // everything else, a missing value included, as "No".
              if (type === 'checkbox' || type === 'radio') {
                return { label, text: String(value) === 'true' ? 'Yes' : 'No' };
              }
              // `typedFact` needs a string. The number 42 becomes "42", and a missing value or
              // null becomes a pair of quotation marks.
              const text = typeof value === 'string' ? value : JSON.stringify(value ?? '');
              // `place` is the index in the list from `formFields`, so the path meets the right
              // value only as long as that list keeps the order of `args.fields`.
              return typedFact(label, text, ['fields', place, 'value']);
            }),
          }
        : undefined;
    }
    case 'browser_select_option': {
      // The values "Red" and "Blue" become "Red, Blue". An empty list, or something that is no
      // list, gives an empty text and with it no card.
      const chosen = Array.isArray(args.values) ? args.values.map(String).join(', ') : '';
      return element && chosen
        ? {
            title: `Choose "${chosen}" in "${element}"`,
            consequence: 'Changes this choice on the current page.',
            confirmLabel: 'Choose',
            action: 'Choose an option',
            text: chosen,
          }
        : undefined;
    }
    case 'browser_press_key': {
      // A space cannot be seen in a title, so it is spelled out where `textOf` gives nothing for
      // it.
      const key = textOf(args.key) ?? (args.key === ' ' ? 'Space' : undefined);
      // Where the key goes is told from `elementName` alone. The name that the call gives in
      // `args.element` is not used here.
      return key
        ? {
            title: `Press ${key}`,
            consequence: 'Sends this key to the current page. Enter can submit a form.',
            confirmLabel: 'Press',
            action: 'Press a key',
            text: key,
            facts: tell('In', textOf(elementName)),
          }
        : undefined;
    }
    case 'browser_file_upload': {
      // A single path stands under "File"; two stand under "Files", each on its own line.
      const paths = Array.isArray(args.paths) ? args.paths.map(String) : [];
      return {
        title: 'Upload a file',
        consequence: 'Sends the named file to the current page.',
        confirmLabel: 'Upload',
        action: 'Upload a file',
        facts: tell(paths.length === 1 ? 'File' : 'Files', paths.join('\n')),
      };
    }
    case 'browser_handle_dialog':
      // Only `accept: true` counts as yes, so a call without it is worded as a refusal. Words for
      // the page are given by path, not copied into the card.
      return {
        title: args.accept === true ? 'Say yes to the page’s question' : 'Say no to the page’s question',
        consequence:
          args.accept === true
            ? 'Confirms what the page asks in a small window of its own. That can be final.'
            : 'Closes the small window in which the page asks. Nothing is confirmed.',
        confirmLabel: args.accept === true ? 'Say yes' : 'Say no',
        action: 'Answer the page',
        facts: textOf(args.promptText) ? [{ label: 'With the words', path: ['promptText'] }] : [],
      };
    case 'browser_resize':
      return {
        title: 'Change the size of the page',
        consequence: 'Changes only how the agent sees it.',
        confirmLabel: 'Change size',
        action: 'Change the window',
      };
    case 'browser_close':
      return {
        title: 'Close the page',
        consequence: 'Closes it in Tavrin’s browser. What was typed there and not sent is lost.',
        confirmLabel: 'Close page',
        action: 'Change the window',
      };
    default:
      return undefined;
  }
}
