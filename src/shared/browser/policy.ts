import { hostOfUrl } from '../webHosts.ts';
import { onlyShows, TEXT_ROLES } from './onlyShows.ts';
import {
  bareBrowserToolName,
  BROWSER_EXCLUDED_TOOLS,
  BROWSER_READ_ONLY_TOOLS,
  formFieldNames,
  isCredentialPlaceholder,
  opensAddress,
} from './tools.ts';

/** An element as the page has it, whatever the agent calls it. */
export interface ElementDescription {
  role?: string | undefined;
  name?: string | undefined;
  type?: string | null | undefined;
  /** The address of the document that holds it: inside a frame, that is not the page's. */
  frameUrl?: string | undefined;
  /** All the words on the buttons and links that acting on it may press. */
  presses?: string[] | undefined;
  /** The words on the button that Enter presses in its form. */
  submits?: string[] | undefined;
  /** Pressing it is known to show something and to do nothing else. */
  onlyShows?: boolean | undefined;
  /** It is the one button of a form that a click on it presses. */
  sends?: boolean | undefined;
  /** Its form is built as a search, or as a sign-in. */
  finds?: boolean | undefined;
  signsIn?: boolean | undefined;
  /** It sends a form that is built as the last step of something. */
  commits?: boolean | undefined;
  /** A click on it may land in a frame, on anything. */
  coversFrame?: boolean | undefined;
  /** Its form's values and the amounts of money shown with it; only ever compared. */
  terms?: string | undefined;
}

type Described = ElementDescription | null | undefined;

export interface BrowserDecisionRequest {
  tool: string;
  /** With typed secrets masked. */
  args: Record<string, unknown>;
  allowed: readonly string[];
  actOnAllowed: boolean;
  pageHosts?: readonly string[] | undefined;
  /** Read only without `pageHosts`. */
  currentPageHost?: string | undefined;
  element?: Described;
  fields?: readonly Described[] | undefined;
  focus?: Described;
  lastTypedElement?: string | undefined;
  /** A saved sign-in stands in the arguments. */
  typedSecret?: boolean | undefined;
  credentialSiteMatchesPage?: boolean | undefined;
  unattended: boolean;
  /** It would open an address that the agent wrote itself, after it had read what a stranger may have written. */
  isOwnAddress?: boolean | undefined;
  /** No person has started the work, although somebody may answer later. */
  startedByItself?: boolean | undefined;
}

export interface BrowserDecision {
  /** `force_ask` asks every time, whatever the owner has allowed before. */
  decision: 'auto' | 'ask' | 'force_ask' | 'refuse';
  reason?: string;
  offSiteHost?: string;
}

export const TOOL_NOT_AVAILABLE = 'This browser tool is not available.';
export const ONLY_WEB_PAGES = 'Only web pages (http or https addresses) can be opened.';

/** Without check boxes and radio buttons: Enter on one of those submits its form. */
const PRESSABLE_ROLES = new Set(['button', 'link', 'menuitem', 'tab', 'summary']);

const FINAL_WORDS = new RegExp(
  `\\b(${[
    'buy|purchase|pay|check ?out|donate|transfer|withdraw|refund|bid|book|reserve|upgrade|renew',
    'submit|send|confirm|complete|finish|finali[sz]e|approve|authori[sz]e|publish|post|share|invite',
    'delete|remove|erase|deactivate|terminate|(un)?subscribe|register|enroll?|agree|save',
    'place\\b.*\\border|order now|^order$|make (a )?payment|apply now|(create|close) (my |an? )?account',
    'cancel (my |the |this )?(order|subscription|plan|booking|account|membership)',
    'accept(?! (all|cookies))|sign(?![ -]?(in|on|out)\\b)',
  ].join('|')})\\b`,
  'i',
);

/** Whether a name reads as a step that commits something. */
const looksFinal = (name: unknown): boolean =>
  typeof name === 'string' &&
  FINAL_WORDS.test(
    name
      .replace(/\p{Cf}/gu, '')
      .normalize('NFKC')
      .trim(),
  );

const pressesFinal = (element: Described): boolean =>
  element?.commits === true || (element?.presses?.some(looksFinal) ?? false);

const looksLikeSearchField = (name: unknown): boolean =>
  typeof name === 'string' && /\b(search(box)?|find|filter|look ?up|keywords?)\b/i.test(name);

/** An element that could not be described is none: the agent's own word for it proves nothing. */
function realFieldIsSearch(field: Described): boolean {
  if (!field || field.type === 'password') return false;
  return field.role === 'searchbox' || (TEXT_ROLES.has(field.role ?? '') && looksLikeSearchField(field.name));
}

/** As in the address search of a checkout. A search's own button is often called "Submit". */
const submitsFinal = (field: Described): boolean =>
  field?.submits?.some(
    (word) => looksFinal(word) && !looksLikeSearchField(word) && !/^submit$/i.test(word),
  ) ?? false;

/** A website covers its subdomains. */
export const hostMatches = (host: string, allowed: readonly string[]): boolean =>
  allowed.some((entry) => {
    // An address spells a name with accents otherwise than the owner does.
    const site = hostOfUrl(`https://${entry}`) ?? entry;
    return host === site || host.endsWith(`.${site}`);
  });

const alwaysAsk = (reason: string): BrowserDecision => ({ decision: 'force_ask', reason });

/** Whether one call runs, asks the owner or is refused. The first rule that applies decides. */
export function browserActionDecision(request: BrowserDecisionRequest): BrowserDecision {
  const { args, allowed, currentPageHost } = request;
  const tool = bareBrowserToolName(request.tool);
  if (!tool) return { decision: 'ask' };
  if (BROWSER_EXCLUDED_TOOLS.has(tool)) return { decision: 'refuse', reason: TOOL_NOT_AVAILABLE };
  if (BROWSER_READ_ONLY_TOOLS.has(tool)) return { decision: 'auto' };

  const navigates = opensAddress(tool, args);
  const destination = navigates && typeof args.url === 'string' ? hostOfUrl(args.url) : undefined;
  if (navigates && !destination) return { decision: 'refuse', reason: ONLY_WEB_PAGES };

  const openHosts = request.pageHosts ?? (currentPageHost ? [currentPageHost] : []);
  // A frame is a website of its own, with its own sign-in.
  const frameHosts = [request.element, request.focus, ...(request.fields ?? [])].flatMap(
    (target) => hostOfUrl(target?.frameUrl ?? '') ?? [],
  );
  const site =
    destination ?? [...openHosts, ...frameHosts].find((host) => !hostMatches(host, allowed)) ?? openHosts[0];
  if (site && !hostMatches(site, allowed)) {
    if (request.unattended) {
      const reason = `${site} is not on the allowed websites and nobody is here to approve it.`;
      return { decision: 'refuse', reason, offSiteHost: site };
    }
    return { ...alwaysAsk(offSiteReason(site, navigates, openHosts)), offSiteHost: site };
  }
  // Opening an address can act and tell, like a button.
  if (navigates && request.isOwnAddress) {
    return request.unattended ? { decision: 'refuse', reason: MADE_UP } : alwaysAsk(MADE_UP);
  }
  if (!request.actOnAllowed) return { decision: 'ask' };
  const decision = actDecision(tool, request) ?? { decision: site ? 'auto' : 'ask' };
  const isAlone = request.unattended || request.startedByItself;
  return isAlone && decision.decision !== 'force_ask' && !onlyShows(tool, request)
    ? alwaysAsk(NOBODY_LOOKS)
    : decision;
}

const MADE_UP =
  'The agent wrote this address itself: it stands in nothing that it was given or has read. Links on the page and start pages can be opened.';
const NOBODY_LOOKS =
  'This work starts by itself, and this may do more than show something, so it always asks.';

function offSiteReason(site: string, navigates: boolean, openHosts: readonly string[]): string {
  if (navigates) return `${site} is not on your allowed websites, so opening it asks you first.`;
  if (!openHosts.includes(site)) {
    return `This part of the page belongs to ${site}, which is not on your allowed websites, so it asks you first.`;
  }
  return openHosts.length > 1
    ? `A tab is open on ${site}, which is not on your allowed websites, so everything asks you first until it is closed or allowed.`
    : `The browser is on ${site}, which is not on your allowed websites, so everything there asks you first.`;
}

/** What asks even on an allowed website. */
function actDecision(tool: string, request: BrowserDecisionRequest): BrowserDecision | undefined {
  const { args, element } = request;
  switch (tool) {
    case 'browser_file_upload':
      return alwaysAsk('This sends a file to the page, so it always asks.');
    case 'browser_handle_dialog':
      return args.accept === true
        ? alwaysAsk('Accepting a page dialog can confirm something, so it always asks.')
        : undefined;
    // Dragging a button onto itself clicks it.
    case 'browser_drag':
    case 'browser_click':
      return [args.element, args.startElement, element?.name].some(looksFinal) ||
        pressesFinal(element) ||
        element?.coversFrame
        ? alwaysAsk('This looks final, so it always asks, even on an allowed website.')
        : scriptDecision(element);
    case 'browser_press_key':
      return keyDecision(request);
    case 'browser_type':
      return typingDecision(request);
    case 'browser_fill_form':
      return formDecision(request);
    default:
      return undefined;
  }
}

/** What a form's button does is seen from its form. A script's may run the payroll, whatever stands on it. */
const scriptDecision = (element: Described): BrowserDecision | undefined =>
  element?.presses && !element.sends && !element.onlyShows
    ? { decision: 'ask', reason: 'Nothing on the page tells what this button does.' }
    : undefined;

const PRESSING_FINAL = 'This presses a button that looks final, so it always asks.';

function keyDecision({ args, focus, lastTypedElement }: BrowserDecisionRequest): BrowserDecision | undefined {
  // Every key of a combination goes down, not only the last, and a line break is a name of Enter.
  const keys = typeof args.key === 'string' ? args.key.split('+') : [];
  const isEnter = keys.some((key) => /^\s*(numpad)?enter\s*$|[\r\n]/i.test(key));
  const isSpace = keys.some((key) => /^ $|^\s*space(bar)?\s*$/i.test(key));
  // "Tab+Enter" presses what comes after the element that was described.
  const movesFocus = keys.some((key) => /^\s*tab\s*$|\t/i.test(key));
  if (!isEnter && !isSpace) return undefined;

  const role = focus?.role ?? '';
  if (pressesFinal(focus)) return alwaysAsk(PRESSING_FINAL);
  if (PRESSABLE_ROLES.has(role) && !movesFocus) {
    return looksFinal(focus?.name) ? alwaysAsk(PRESSING_FINAL) : scriptDecision(focus);
  }
  const field = TEXT_ROLES.has(role) ? focus?.name : lastTypedElement;
  const isHarmless =
    !isEnter || (looksLikeSearchField(field) && focus?.type !== 'password' && !submitsFinal(focus));
  return isHarmless && !movesFocus
    ? undefined
    : alwaysAsk('Pressing Enter can submit a form, so it always asks.');
}

const SUBMITTING = 'Submitting a form always asks, even on an allowed website.';

function typingDecision(request: BrowserDecisionRequest): BrowserDecision | undefined {
  const { args, element } = request;
  // A blank that is typed on a button presses it.
  if (args.slowly === true && pressesFinal(element)) return alwaysAsk(PRESSING_FINAL);
  const isSearch = looksLikeSearchField(args.element) && realFieldIsSearch(element);
  const text = typeof args.text === 'string' ? args.text : '';
  // Typed key by key, a line break is a press of Enter, and a tab leads on to the next button.
  const submits = args.submit === true || (args.slowly === true && /[\r\n\t]/.test(text));
  if (submits && (!isSearch || submitsFinal(element))) return alwaysAsk(SUBMITTING);
  if (isSearch) return undefined;
  if (request.typedSecret || (isCredentialPlaceholder(text) && request.credentialSiteMatchesPage)) {
    return undefined;
  }
  return { decision: 'ask', reason: 'Typing into this field shares what is typed with the website.' };
}

function formDecision({ args, fields }: BrowserDecisionRequest): BrowserDecision | undefined {
  const names = formFieldNames(args);
  const onlySearches = names.every((name, i) => looksLikeSearchField(name) && realFieldIsSearch(fields?.[i]));
  if (args.submit === true && !onlySearches) return alwaysAsk(SUBMITTING);
  return names.length > 0 && onlySearches
    ? undefined
    : { decision: 'ask', reason: 'Filling in this form shares what is typed with the website.' };
}
