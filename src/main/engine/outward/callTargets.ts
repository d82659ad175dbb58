import { createHash } from 'node:crypto';
import { and, eq, inArray } from 'drizzle-orm';
import { getDb, rowCount, seenItems, timestamp } from '#main/db/index.ts';
import { isConsequentialField, toSnakeCase } from '#main/plans/index.ts';
import { isWrittenText, valuesOf } from '#main/runtime/index.ts';
import { namesBankAccount, type Act } from '#shared/approval/index.ts';
import { generateId } from '#shared/ids.ts';
import { isRecord } from '#shared/isRecord.ts';
import { bareToolName } from '#shared/toolNames.ts';
import { saysItChanges } from './saysItChanges.ts';

type Input = Record<string, unknown>;

/** A time, an amount or a switch is another each time, and says nothing of the place. */
const PASSING = /^(?:[\d.,:+tz-]*|true|false)$/i;

/** What is written into the cells of a table names no place. */
const withoutTables = (value: unknown): unknown => {
  if (Array.isArray(value)) return value.every(Array.isArray) ? [] : value.map(withoutTables);
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, withoutTables(member)]));
};

/** By its name it points at something, such as the folder or the page that takes what is written. */
const REFERENCE =
  /(?:^|_)(?:id|key|ref|parent|folder|director(?:y|ie)|drive|bucket|project|space|site|board|ur[il]|endpoint|room|chat|conversation|group|team|list|audience|segment)s?$/;
const isReference = (path: readonly string[]): boolean =>
  path.some((field) => REFERENCE.test(toSnakeCase(field)));

/** Rows and the lines of an order point at what they tell of, and not at where they go. */
const withoutLists = (value: unknown): unknown =>
  isRecord(value)
    ? Object.fromEntries(
        Object.entries(value).map(([name, member]) => [
          name,
          Array.isArray(member) ? [] : withoutLists(member),
        ]),
      )
    : value;

const inPlainForm = (text: string): string => text.trim().toLowerCase().replace(/^#/, '');

/** A program that runs on somebody's computer may do anything there. */
const PROGRAM =
  /^(?:commands?|command_line|cmd|scripts?|(?:source_)?code|program|shell|expression|snippet|arg(?:s|v|uments)?|stdin)$/;
const RUNS_PROGRAMS =
  /(?:^|_)(?:run|exec(?:ute)?|eval(?:uate)?|spawn|shell|bash|zsh|powershell|terminal|console|python|javascript|node)(?:_|$)/;

/** The whole of it is one target: of the parts of harmless commands others can be made, also by their settings. */
function programIn(tool: string, input: Input): string[] {
  const parts = [...valuesOf(input)].filter(([path]) => path.length > 0);
  const isProgram =
    RUNS_PROGRAMS.test(toSnakeCase(bareToolName(tool))) ||
    parts.some(([path]) => path.some((field) => PROGRAM.test(toSnakeCase(field))));
  const said = parts.filter(([, text]) => !PASSING.test(text));
  return isProgram && said.length > 0 ? [`runs ${JSON.stringify(said)}`] : [];
}

/** Every service has names of its own for people and places, so each short value counts that is no text. */
const namedIn = (input: Input): string[] => {
  const paid = [...valuesOf(input)].flatMap(([path, text]) => (isPaid(path) ? inPlainForm(text) : []));
  const values = [...valuesOf(withoutTables(input))].flatMap(([path, text]) => {
    const value = inPlainForm(text);
    // What one may get is not what another may get.
    if (path.some((field) => AMOUNT.test(field))) return value && [value, ...paid.sort()].join(' to ');
    const isNamed = path.some((field) => isConsequentialField(field));
    const isPlace = path.length === 1 && /^\S{1,200}$/.test(value) && !PASSING.test(value);
    const isTarget = isNamed || ((isPlace || /\S@\S/.test(value)) && !isWrittenText(path));
    return isTarget && value ? [value] : [];
  });
  const places = [...valuesOf(withoutLists(input))].flatMap(([path, text]) =>
    isReference(path) && !isWrittenText(path) ? inPlainForm(text) : [],
  );
  return [...values, ...places].filter(Boolean);
};

/** It opens something to others, although it counts as a write. */
const SHARES =
  /(?:^|_)(?:permissions?|access|visibility|public|members?|collaborators?|grant|roles?|shar(?:e[ds]?|ing)|publish(?:ed)?|forward(?:ing|ed|s)?|web_?hooks?|callbacks?|passwords?|api_keys?)(?:_|$)/;
const isSharing = (name: string): boolean => SHARES.test(toSnakeCase(name));

/** In the words of most services. */
const EVERYBODY = /^(?:any_?one|anonymous|every_?(?:one|body)|public|world)$/i;
const isEverybody = (path: readonly string[], text: string): boolean =>
  !isWrittenText(path) && EVERYBODY.test(text.trim());

/** A phone, a chat or a person. A day is written with digits as well. */
const isNumberOfSomebody = (text: string): boolean =>
  /^\+?\d[\d ()-]*$/.test(text) && !/^\d{4}-\d\d-\d\d$/.test(text);

/** Such as "public": one switch may open a file to everybody. */
const switchesIn = (value: unknown, field = ''): string[] => {
  if (typeof value === 'boolean') return [`${field} ${value}`];
  if (Array.isArray(value)) return value.flatMap((item) => switchesIn(item, field));
  return isRecord(value) ? Object.entries(value).flatMap(([name, member]) => switchesIn(member, name)) : [];
};

/** Whoever gets something may stand anywhere in the call, and be a mere number. */
const opensTo = (input: Input): string[] => [
  ...switchesIn(input),
  ...[...valuesOf(input)].flatMap(([path, text]) => {
    const value = inPlainForm(text);
    const isName = /^\S{1,200}$/.test(value) && !PASSING.test(value);
    return path.length > 0 && !isWrittenText(path) && (isName || isNumberOfSomebody(value)) ? value : [];
  }),
];

const isShared = ({ tool, input }: Use): boolean =>
  isSharing(bareToolName(tool)) ||
  valuesOf(input).some(([path, text]) => (path.length === 0 ? isSharing(text) : isEverybody(path, text)));

const isOpened = (use: Use): boolean => use.isSent === true || isShared(use);

/**
 * Whether a call does what nobody thinks of who allows everything on a card for less: opens something to others, runs a
 * program, or says whose account gets money.
 */
export const isGrave = (use: Use): boolean =>
  isShared(use) ||
  programIn(use.tool, use.input).length > 0 ||
  saysItChanges(use.input) ||
  namesBankAccount(use.input);

/** Whom a call reaches, which place, whose money and how much, in plain form. `said`: the part of it that counts. */
const partsOf = (use: Use, said = use.input): string[] => [
  ...new Set([...namedIn(said), ...programIn(use.tool, use.input), ...(isOpened(use) ? opensTo(said) : [])]),
];

function targetsOf(use: Use): string[] {
  const targets = partsOf(use);
  // The price list may go to everybody and the contract to the team, but not the contract to everybody.
  if (isOpened(use) && targets.length > 1)
    return [...targets, `together ${JSON.stringify(targets.toSorted())}`];
  // An entry in his own calendar names nothing of the kind. One with guests says more than those before.
  return targets.length > 0 ? targets : [`only ${Object.keys(use.input).sort().join(', ')}`];
}

/** Whose account is paid must not follow from what a workflow has read. */
const PAID = /iban|payee|account|card/i;
const isPaid = (path: readonly string[]): boolean => path.some((field) => PAID.test(field));
const AMOUNT = /amount|price/i;

/** What a step of a workflow says itself. One that adds each new customer names none. */
const fixedBy = (step: Input, input: Input): Input =>
  Object.fromEntries(
    Object.entries(input).filter(([name, value]) => {
      const isOpen =
        !Object.hasOwn(step, name) || valuesOf(step[name]).some(([, text]) => text.includes('{{'));
      return !isOpen || valuesOf(value, [name]).some(([path]) => isPaid(path));
    }),
  );

interface UseOfTool {
  workspaceId: string;
  tool: string;
  /** Without secrets. */
  input: Input;
  /** It goes out to others. */
  isSent?: boolean;
}

type Use = Omit<UseOfTool, 'workspaceId'>;

/** One stream for each tool, with the targets for which it was used. */
const streamOf = (tool: string): string => `tavrin-uses:${tool}`;

/**
 * Whether the tool has been used before for all that the call names, or for all that the workflow does not leave open.
 * `openSteps`: what the steps that make such calls say themselves, where the workflow is the owner's.
 */
export function targetOf(
  { workspaceId, tool, input, isSent = false }: UseOfTool,
  openSteps: readonly Input[] = [],
): Act['target'] {
  const areKnown = (targets: readonly string[]) => {
    const isUse = and(
      eq(seenItems.workspaceId, workspaceId),
      eq(seenItems.stream, streamOf(tool)),
      inArray(seenItems.keyHash, targets.map(hash)),
    );
    return rowCount(seenItems, isUse) === targets.length;
  };
  const isKnown =
    areKnown(targetsOf({ tool, input, isSent })) ||
    openSteps.some((step) => areKnown(partsOf({ tool, input, isSent }, fixedBy(step, input))));
  return isKnown ? 'known' : 'new';
}

/** From now on a standing approval of the tool holds for what the call has named. */
export function noteUse({ workspaceId, tool, input, isSent = false }: UseOfTool): void {
  const now = timestamp();
  const use = { workspaceId, stream: streamOf(tool), firstSeenAt: now, lastSeenAt: now };
  const uses = targetsOf({ tool, input, isSent }).map((target) => ({
    ...use,
    id: generateId(),
    keyHash: hash(target),
  }));
  getDb().insert(seenItems).values(uses).onConflictDoNothing().run();
}

const hash = (text: string): string => createHash('sha256').update(text).digest('hex');
