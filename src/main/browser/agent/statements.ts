/** Reads the steps of a recipe back from the code that a browser tool says it ran. */
import { hostOfUrl, type RecipeLocator, type RecipeStep } from '#shared/browser/index.ts';

/**
 * Allows escaped quotes inside the string. Its groups do not capture, so the patterns built from
 * it can count their own groups.
 */
const QUOTED = String.raw`(?:'(?:[^'\\]|\\.)*'|"(?:[^"\\]|\\.)*")`;
const statement = (form: string) => new RegExp(String.raw`^await page\.${form};?$`);

const GOTO = statement(String.raw`goto\((${QUOTED})\)`);
const PRESS = statement(String.raw`keyboard\.press\((${QUOTED})\)`);
/**
 * The pattern accepts a name as the one option; a further option makes the line unreadable as a
 * step. The last group takes all that follows the locator, so first().click() gets this far and is
 * turned down in parseStatement, which wants click() exactly.
 */
const BY_ROLE = statement(String.raw`getByRole\((${QUOTED}), \{ name: (${QUOTED}) \}\)\.(.*\))`);
const BY_TEXT = statement(String.raw`getBy(Label|Placeholder|Text|TestId)\((${QUOTED})\)\.(.*\))`);
const FILL = new RegExp(String.raw`^fill\((${QUOTED})\)$`);
const SELECT = new RegExp(String.raw`^selectOption\((${QUOTED}|\[${QUOTED}(?:, ?${QUOTED})*\])\)$`);
const PRESS_IN = new RegExp(String.raw`^press\((${QUOTED})\)$`);

const ESCAPES: Record<string, string> = { n: '\n', t: '\t', r: '\r', b: '\b', f: '\f', 0: '\0' };

/**
 * A code longer than one character is hexadecimal: u0041 loses its u and becomes A. A single
 * character is looked up in ESCAPES, and one that is not there, such as a quote, stands for
 * itself.
 */
const unescapeQuotedString = (body: string): string =>
  body.replace(/\\(u[\da-fA-F]{4}|x[\da-fA-F]{2}|.)/gs, (_, code: string) =>
    code.length > 1 ? String.fromCharCode(Number.parseInt(code.slice(1), 16)) : (ESCAPES[code] ?? code),
  );

const unquote = (quoted = ''): string => unescapeQuotedString(quoted.slice(1, -1));

function parseLocated(line: string): { locator: RecipeLocator; action: string } | undefined {
  const [, role, name, onRole] = BY_ROLE.exec(line) ?? [];
  if (onRole) return { locator: { by: 'role', role: unquote(role), value: unquote(name) }, action: onRole };
  const [, by, value, action] = BY_TEXT.exec(line) ?? [];
  if (!by || !action) return undefined;
  return { locator: { by: by.toLowerCase() as RecipeLocator['by'], value: unquote(value) }, action };
}

function parseStatement(line: string): RecipeStep | undefined {
  const [, address] = GOTO.exec(line) ?? [];
  if (address) return hostOfUrl(unquote(address)) ? { op: 'goto', url: unquote(address) } : undefined;
  const [, key] = PRESS.exec(line) ?? [];
  if (key) return { op: 'press', value: unquote(key) };

  const located = parseLocated(line);
  if (!located) return undefined;
  const { locator, action } = located;
  if (action === 'click()') return { op: 'click', locator };
  const [, text] = FILL.exec(action) ?? [];
  // The captured text still has its quotes, so emptying a field with fill('') is not mistaken for
  // no match.
  if (text) return { op: 'fill', locator, value: unquote(text) };
  // One option and a list end in the same form: 'a' is stored as ["a"], and ['a', 'b'] as
  // ["a","b"].
  const options = SELECT.exec(action)?.[1]?.match(new RegExp(QUOTED, 'g'));
  return options ? { op: 'select', locator, value: JSON.stringify(options.map(unquote)) } : undefined;
}

/** A search is a fill and then a key in the same field, which has the focus by then. */
function keyAfterFill(line: string, previous: RecipeStep | undefined): RecipeStep | undefined {
  const located = parseLocated(line);
  const [, key] = PRESS_IN.exec(located?.action ?? '') ?? [];
  // The saved press carries no locator and goes to whatever has the focus. A key pressed in
  // another field than the one just filled is therefore no step, and the whole code is refused.
  const isSameField =
    previous?.op === 'fill' && JSON.stringify(previous.locator) === JSON.stringify(located?.locator);
  return key && isSameField ? { op: 'press', value: unquote(key) } : undefined;
}

/** Null unless every statement is a step: a recipe with a gap would do something else. */
export function parseRecipeSteps(code: string): RecipeStep[] | null {
  const steps: RecipeStep[] = [];
  // Each line has to be a complete statement, so one that is spread over several lines gives null.
  for (const line of code.split('\n').map((text) => text.trim())) {
    if (line === '' || line.startsWith('//')) continue;
    const step = parseStatement(line) ?? keyAfterFill(line, steps.at(-1));
    if (!step) return null;
    steps.push(step);
  }
  return steps.length > 0 ? steps : null;
}
