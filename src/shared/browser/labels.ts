/*
 * Turns a browser tool call into two short phrases, one for while it runs and one for when it is
 * done. The tool's bare name picks the verbs, and the arguments supply the object, cut to a length
 * and put in quotes. Calls that open an address are handled first and show the website in place of
 * the full address. Arguments of the wrong type fall back to general words.
 */
import { textOf } from '../isRecord.ts';
import { hostOfUrl } from '../webHosts.ts';
import { bareBrowserToolName, formFieldNames, isCredentialPlaceholder, opensAddress } from './tools.ts';

export interface BrowserActionLabels {
  running: string;
  done: string;
}

const labels = (running: string, done: string, rest?: string): BrowserActionLabels =>
  rest ? { running: `${running} ${rest}`, done: `${done} ${rest}` } : { running, done };

/**
 * With a limit of 70, a text of 70 characters stays whole, and one of 71 becomes its first 67 and
 * an ellipsis. The quotation marks are not counted.
 */
const quoted = (text: string, limit: number): string =>
  `"${text.length > limit ? `${text.slice(0, limit - 3)}…` : text}"`;

function shownElement(value: unknown): string {
  const text = textOf(value);
  return text ? quoted(text, 70) : 'the page';
}

/**
 * A placeholder for a saved sign-in is replaced by fixed words, so its name does not appear in the
 * chat.
 */
function shownText(value: unknown): string {
  if (typeof value !== 'string' || value === '') return 'text';
  return isCredentialPlaceholder(value) ? 'a saved password' : quoted(value, 40);
}

/** What the chat says of a call. Its arguments must be masked already. */
export function describeBrowserAction(toolName: string, args: Record<string, unknown>): BrowserActionLabels {
  const tool = bareBrowserToolName(toolName) ?? '';
  // This comes before the switch because a call on tabs can open an address too, and would
  // otherwise read as switching tabs.
  if (opensAddress(tool, args)) {
    const url = textOf(args.url);
    // An address without a host, such as about:blank, is shown as it is.
    return labels('Opening', 'Opened', url ? (hostOfUrl(url) ?? url) : 'a page');
  }
  const element = shownElement(args.element);
  switch (tool) {
    case 'browser_navigate_back':
      return labels('Going back', 'Went back');
    case 'browser_click':
      return labels('Clicking', 'Clicked', element);
    case 'browser_hover':
      return labels('Hovering over', 'Hovered over', element);
    case 'browser_drag':
      return labels('Dragging', 'Dragged an element');
    case 'browser_type':
      return labels('Typing', 'Typed', `${shownText(args.text)} into ${element}`);
    case 'browser_fill_form': {
      // Only the number of fields is told, not their names or values.
      const count = formFieldNames(args).length;
      return labels('Filling in', 'Filled in', `${count} field${count === 1 ? '' : 's'}`);
    }
    case 'browser_select_option': {
      // The values are joined first, so the length limit applies to the whole list.
      const values = Array.isArray(args.values) ? args.values.map(String).join(', ') : '';
      return labels('Choosing', 'Chose', `${shownElement(values)} in ${element}`);
    }
    case 'browser_press_key':
      return labels('Pressing', 'Pressed', args.key === ' ' ? 'Space' : (textOf(args.key) ?? 'a key'));
    case 'browser_file_upload':
      return labels('Uploading a file', 'Uploaded a file');
    case 'browser_handle_dialog':
      return labels('Answering a page dialog', 'Answered a page dialog');
    case 'browser_tabs':
      return labels('Switching tabs', 'Switched tabs');
    case 'browser_resize':
      return labels('Resizing the page', 'Resized the page');
    case 'browser_close':
      return labels('Closing the page', 'Closed the page');
    case 'browser_snapshot':
      return labels('Reading the page', 'Read the page');
    case 'browser_take_screenshot':
      return labels('Taking a screenshot', 'Took a screenshot');
    case 'browser_wait_for':
      return labels('Waiting for the page', 'Waited for the page');
    case 'browser_console_messages':
    case 'browser_network_requests':
      return labels('Checking the page log', 'Checked the page log');
    default:
      return labels('Using the browser', 'Used the browser');
  }
}
