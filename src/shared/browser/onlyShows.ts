import type { BrowserDecisionRequest, ElementDescription } from './policy.ts';

/** Words only let a button pass here whose form is built as a search or a sign-in. A word that is missing holds it back. */
const wordsLike = (words: string): RegExp => new RegExp(`^(?:${words})$`, 'i');
const SEARCHING = wordsLike(
  [
    String.raw`(?:search|find|filter|look ?up|show|such(?:e|en)?|finden?|filtern?|zeigen?|anzeigen)(?: .{1,40})?`,
    String.raw`(?:re)?chercher?(?: .{1,40})?|filtrer?|afficher|buscar|filtrar|mostrar|pesquisar|procurar`,
    String.raw`cerca|filtra|mostra|zoek(?:en)?|filteren|toon|szukaj|go|ok|apply filters?|submit`,
  ].join('|'),
);
const SIGNING_IN = wordsLike(
  String.raw`(?:sign|log)[ -]?(?:in|on)|anmelden|einloggen|connexion|(?:se|me) connecter|iniciar sesi[oó]n|acceder|entrar|accedi|inloggen|aanmelden|zaloguj(?: si[eę])?`,
);
/** Where the choice takes effect at once, as in the order of a list. */
const SORTING = /\b(?:sort|order by|filter|per page|sortier|pro seite|trier|ordenar|ordina)/i;

export const TEXT_ROLES: ReadonlySet<string> = new Set(['textbox', 'searchbox', 'combobox', 'spinbutton']);

type Described = ElementDescription | null | undefined;

const areAll = (words: readonly string[] = [], like: RegExp) => words.every((word) => like.test(word.trim()));

/** Enter in the field, or its form's own button, does no more than look for something. */
const searches = (field: Described): boolean =>
  field?.finds === true && TEXT_ROLES.has(field.role ?? '') && areAll(field.submits, SEARCHING);

function pressingShows(element: Described): boolean {
  if (!element) return false;
  if (element.onlyShows) return true;
  if (!element.presses) return element.finds === true || TEXT_ROLES.has(element.role ?? '');
  if (!element.sends) return false;
  return (
    (element.finds === true && areAll(element.presses, SEARCHING)) ||
    (element.signsIn === true && areAll(element.presses, SIGNING_IN))
  );
}

/** They move about the page. */
const MOVING_KEYS = /^(?:(?:shift\+)?tab|escape|page(?:up|down)|home|end)$/i;

function keyShows(key: unknown, focus: Described): boolean {
  if (typeof key !== 'string') return false;
  if (MOVING_KEYS.test(key)) return true;
  if (!/^(?:enter|space)$/i.test(key)) return false;
  return TEXT_ROLES.has(focus?.role ?? '') ? searches(focus) : pressingShows(focus);
}

/**
 * Whether a call is known to change nothing on the website, by what the page is built of: links, searches, tabs, what
 * opens and closes, sorts and turns pages. Sending a file or accepting a dialog has rules of its own.
 */
export function onlyShows(tool: string, { args, element, fields, focus }: BrowserDecisionRequest): boolean {
  switch (tool) {
    case 'browser_click':
      return pressingShows(element);
    case 'browser_press_key':
      return keyShows(args.key, focus);
    case 'browser_type': {
      const isSent = args.submit === true || (args.slowly === true && /[\r\n\t]/.test(String(args.text)));
      return isSent ? searches(element) : TEXT_ROLES.has(element?.role ?? '');
    }
    case 'browser_fill_form':
      return args.submit !== true || fields?.every(searches) === true;
    case 'browser_select_option':
      return element?.finds === true || SORTING.test(element?.name ?? '');
    case 'browser_drag':
      return false;
    default:
      return true;
  }
}
