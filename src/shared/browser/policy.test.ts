/*
 * Pins down when a browser call runs, asks or is refused, and how calls are worded, secrets masked
 * and recipe steps judged. Rows of the two decision tables pass through one helper, which builds a
 * request on an allowed website with a person present and lets the row's facts override that. The
 * second table judges each row twice, once unattended and once as work that started by itself, and
 * expects the same answer. The later tests call their functions directly.
 */
import { expect, test } from 'vitest';
import { describeBrowserAction } from './labels.ts';
import { browserActionDecision, type BrowserDecisionRequest } from './policy.ts';
import { describeRecipeStep, hashPageText, stepToPolicyCall } from './recipeSteps.ts';
import { redactSecrets } from './secrets.ts';

type Facts = Partial<BrowserDecisionRequest>;
type Args = Record<string, unknown>;

/**
 * The facts are spread last, so a row can replace a default even with undefined. That matters for
 * pageHosts: undefined makes the decision fall back to currentPageHost, while an empty list does
 * not, and leaves no known website, hence "ask".
 */
const decide = (tool: string, args: Args, facts: Facts = {}) =>
  browserActionDecision({
    tool: `mcp_c1_browser_${tool}`,
    args,
    allowed: ['shop.example', 'bücher.example'],
    actOnAllowed: true,
    pageHosts: ['shop.example'],
    unattended: false,
    ...facts,
  });

/**
 * It has no list of pressed words, so the rule for buttons run by a script does not apply. Rows
 * that test that rule add presses themselves.
 */
const button = (name: string) => ({ role: 'button', name });
const search = { role: 'searchbox', name: 'Search' };
/**
 * A text field whose name does not read as a search, so Enter in it counts as submitting a form.
 */
const card = { role: 'textbox', name: 'Card number' };
/**
 * Going from here to an allowed address is still "auto", because a destination is judged ahead of
 * the tabs that are open.
 */
const elsewhere = { pageHosts: ['other.example'] };
const saved = '{{credential:shop.password}}';

test.each<[string, Args, Facts, string]>([
  ['evaluate', {}, {}, 'refuse'],
  ['snapshot', {}, { ...elsewhere, unattended: true }, 'auto'],
  ['navigate', { url: 'https://www.shop.example/a' }, elsewhere, 'auto'],
  ['navigate', { url: 'https://bücher.example' }, {}, 'auto'],
  ['navigate', { url: 'https://shop.example/pay?to=DE666' }, { isOwnAddress: true }, 'force_ask'],
  ['navigate', { url: 'https://shop.example/pay' }, { isOwnAddress: true, unattended: true }, 'refuse'],
  ['navigate', { url: 'https://myshop.example' }, {}, 'force_ask'],
  ['navigate', { url: 'https://shop.example@other.example' }, { unattended: true }, 'refuse'],
  ['navigate', { url: 'file:///etc/passwd' }, {}, 'refuse'],
  ['navigate', { url: ['https://shop.example'] }, {}, 'refuse'],
  ['tabs', { action: 'new', url: 'https://other.example' }, {}, 'force_ask'],
  ['tabs', { action: 'close', url: 'https://shop.example' }, elsewhere, 'force_ask'],
  ['hover', {}, { allowed: [] }, 'force_ask'],
  ['hover', {}, { pageHosts: [], currentPageHost: 'shop.example' }, 'ask'],
  ['hover', {}, { pageHosts: undefined, currentPageHost: 'shop.example' }, 'auto'],
  ['hover', {}, { actOnAllowed: false }, 'ask'],
  ['file_upload', {}, {}, 'force_ask'],
  ['handle_dialog', { accept: true }, {}, 'force_ask'],
  ['handle_dialog', { accept: false }, {}, 'auto'],
  ['click', { element: 'Next' }, { element: button('Place your order') }, 'force_ask'],
  ['click', { element: 'Delete' }, {}, 'force_ask'],
  ['click', { element: 'Sign in' }, { element: button('Order history') }, 'auto'],
  ['click', {}, { element: { ...button('Zahlungspflichtig bestellen'), commits: true } }, 'force_ask'],
  ['click', {}, { element: { ...button('Run payroll'), presses: ['Run payroll'] } }, 'ask'],
  ['press_key', { key: 'Enter' }, { focus: { ...button('Go on'), presses: ['Go on'] } }, 'ask'],
  ['click', {}, { element: { ...button('Go on'), presses: ['Go on'], sends: true } }, 'auto'],
  ['click', {}, { element: { ...button('Details'), presses: ['Details'], onlyShows: true } }, 'auto'],
  ['drag', {}, { element: button('Pay now') }, 'force_ask'],
  ['press_key', { key: 'Enter' }, { focus: button('Next') }, 'auto'],
  ['press_key', { key: 'Shift+ ' }, { focus: button('Pay') }, 'force_ask'],
  ['press_key', { key: 'Space' }, { focus: card }, 'auto'],
  ['press_key', { key: 'Control+NumpadEnter' }, { focus: card, lastTypedElement: 'Search' }, 'force_ask'],
  ['press_key', { key: '\n' }, { focus: card }, 'force_ask'],
  ['press_key', { key: 'Enter+a' }, { focus: card }, 'force_ask'],
  ['press_key', { key: 'Tab+Enter' }, { focus: button('Back') }, 'force_ask'],
  ['press_key', { key: 'Enter' }, { lastTypedElement: 'Search' }, 'auto'],
  ['press_key', { key: 'Enter' }, { focus: { ...search, type: 'password' } }, 'force_ask'],
  ['type', { element: 'Search', submit: true }, { element: search }, 'auto'],
  ['type', { element: 'Search', submit: true }, { element: card }, 'force_ask'],
  ['type', { element: 'Search', text: 'a' }, {}, 'ask'],
  ['type', { text: 'a' }, { typedSecret: true }, 'auto'],
  ['type', { text: 'a\n', slowly: true }, { typedSecret: true }, 'force_ask'],
  ['type', { text: saved }, { credentialSiteMatchesPage: true }, 'auto'],
  ['type', { text: saved }, {}, 'ask'],
  ['fill_form', { fields: [{ name: 'Search' }] }, { fields: [search] }, 'auto'],
  ['fill_form', { fields: [{ name: 'Search' }, { name: 'Find' }] }, { fields: [search, card] }, 'ask'],
  ['fill_form', { fields: [{ name: 'Card' }], submit: true }, { fields: [card] }, 'force_ask'],
  ['fill_form', { submit: true }, {}, 'ask'],
])('%s %j with %j is %s', (tool, args, facts, decision) => {
  expect(decide(tool, args, facts).decision).toBe(decision);
});

/**
 * "Payroll" does not match the final word "pay", which must end at a word boundary, so these
 * elements are judged by their flags and not by their names.
 */
const shows = { ...button('Payroll'), presses: ['Payroll'], onlyShows: true };
/**
 * Words to press, but neither sends nor onlyShows: a button whose effect the page does not tell.
 * That is "ask" with a person there and "force_ask" without.
 */
const acts = { ...button('Run payroll'), presses: ['Run payroll'] };
/**
 * Here every flag speaks for the button, so only its words can hold it back. "Run payroll" is
 * neither a search nor a sign-in, while the rows that swap in "Find a plumber" or "Log in" pass.
 */
const sends = { ...acts, sends: true, finds: true, signsIn: true };
/**
 * No submits are listed, and an empty list passes the check of words. Without the finds flag, as
 * in the plain search field, the same Enter asks.
 */
const finds = { ...search, finds: true };

// Whatever its words are, and however the owner has allowed it.
test.each<[string, Args, Facts, string]>([
  ['click', {}, { element: shows }, 'auto'],
  ['click', {}, { element: acts }, 'force_ask'],
  ['click', {}, { element: card }, 'auto'],
  ['click', {}, { element: { role: 'checkbox', name: 'Renew' } }, 'force_ask'],
  ['click', {}, { element: sends }, 'force_ask'],
  ...['Search', 'Find a plumber', 'Anzeigen', 'Sign in', 'Log in', 'Anmelden'].map(
    (word): [string, Args, Facts, string] => [
      'click',
      {},
      { element: { ...sends, name: word, presses: [word] } },
      'auto',
    ],
  ),
  ['press_key', { key: 'Enter' }, { focus: acts }, 'force_ask'],
  ['press_key', { key: 'Enter' }, { focus: shows }, 'auto'],
  ['press_key', { key: 'Enter' }, { focus: finds }, 'auto'],
  ['press_key', { key: 'Enter' }, { focus: { ...finds, submits: ['Run payroll'] } }, 'force_ask'],
  ['press_key', { key: 'Delete' }, { focus: finds }, 'force_ask'],
  ['press_key', { key: 'Alt+p' }, {}, 'force_ask'],
  ['press_key', { key: 'PageDown' }, {}, 'auto'],
  ['type', { element: 'Search', submit: true }, { element: finds }, 'auto'],
  ['type', { element: 'Search', submit: true }, { element: search }, 'force_ask'],
  ['type', { text: saved }, { element: card, credentialSiteMatchesPage: true }, 'auto'],
  ['select_option', {}, { element: { role: 'combobox', name: 'Sort by' } }, 'auto'],
  ['select_option', {}, { element: { role: 'combobox', name: 'Plan' } }, 'force_ask'],
  ['drag', {}, { element: shows }, 'force_ask'],
  ['navigate', { url: 'https://shop.example/a' }, {}, 'auto'],
])('with nobody there, %s %j with %j is %s', (tool, args, facts, decision) => {
  // The two flags part ways only for websites that are not allowed and for addresses the agent
  // wrote, where unattended work is refused. No row here is of that kind, so one expected value
  // serves both.
  expect(decide(tool, args, { ...facts, unattended: true }).decision).toBe(decision);
  expect(decide(tool, args, { ...facts, startedByItself: true }).decision).toBe(decision);
});

test('a tab on another website is named, although the one in use is allowed', () => {
  // The host named is the first open one that is not allowed, here the second in the list. With
  // more than one tab open, the reason speaks of a tab and not of the browser.
  expect(decide('click', {}, { pageHosts: ['shop.example', 'ads.example'] })).toEqual({
    decision: 'force_ask',
    offSiteHost: 'ads.example',
    reason: expect.stringMatching(/^A tab is open on ads\.example,/),
  });
});

// The rows with 70 and 71 letters sit on either side of the limit. A field without a name still
// counts as one.
test.each<[string, Args, string]>([
  ['navigate', { url: 'https://shop.example/a?key=1' }, 'Opened shop.example'],
  ['click', { element: 'a'.repeat(70) }, `Clicked "${'a'.repeat(70)}"`],
  ['click', { element: 'a'.repeat(71) }, `Clicked "${'a'.repeat(67)}…"`],
  ['type', { text: saved }, 'Typed a saved password into the page'],
  ['fill_form', { fields: [{}] }, 'Filled in 1 field'],
  ['select_option', { element: 'Size', values: ['S', 'M'] }, 'Chose "S, M" in "Size"'],
])('%s %j reads "%s"', (tool, args, done) => {
  expect(describeBrowserAction(`browser_${tool}`, args).done).toBe(done);
});

// The mask is hostile on purpose: "$&" would insert the matched text if it were read as a
// replacement pattern, and "word" is itself one of the secrets, so masking the output again would
// show.
test('a secret is masked in every quoting, whole, and never inside the mask', () => {
  const secret = String.raw`it's "a\b"`;
  // The secret stands here plain, as JSON and in single quotes with escapes. In "words" the longer
  // secret has to win, or an "s" would be left behind the mask. The three letters "abc" stay,
  // although they are listed.
  const text = `${secret} ${JSON.stringify(secret)} ${String.raw`'it\'s "a\\b"'`} word words abc`;
  expect(redactSecrets(text, [secret, 'word', 'words', 'abc'], '$&word')).toBe(
    `$&word "$&word" '$&word' $&word $&word abc`,
  );
});

test('a step is judged as the call that it stands for', () => {
  const locator = { by: 'label', value: 'Search' } as const;
  const enter = { op: 'press', value: 'Enter' } as const;
  // Enter is judged by the step before it: a fill tells which field was typed in, a click does
  // not.
  expect(stepToPolicyCall(enter, { op: 'fill', locator }).lastTypedElement).toBe('Search');
  expect(stepToPolicyCall(enter, { op: 'click', locator }).lastTypedElement).toBeUndefined();
  expect(stepToPolicyCall({ op: 'select', locator }).args).toEqual({ element: 'Search', values: [] });
  expect(describeRecipeStep({ op: 'goto', url: 'about:blank' })).toBe('Opened about:blank');
  // Four different hashes are expected, so a changed amount, a blank at the end and an empty text
  // each count as a different page text.
  expect(new Set(['', '$48', '$84', '$48 '].map(hashPageText)).size).toBe(4);
});
