/*
 * Gathers the facts that let the owner judge a tool call whose raw arguments tell him little. The
 * tool's name decides the way: a built-in tool is explained mainly from the rows of the workspace,
 * a tool of a connection also by asking that connection about drafts, pages, mails or files.
 * `haveThingsChanged` later takes the names that were told and looks again, to find out whether
 * they still hold. Nothing is remembered here between the two, so the caller has to hand back what
 * was told.
 */
import { setTimeout } from 'node:timers/promises';
import { and, avg, eq, gt, inArray } from 'drizzle-orm';
import {
  BROWSER_INTEGRATION_ID,
  getIntegrationId,
  LOCAL_FILES,
  mcpBridge,
  resultText,
} from '#main/connections/index.ts';
import {
  agents,
  artifacts,
  connections,
  datasets,
  getDb,
  playbooks,
  todos,
  workflowRuns,
} from '#main/db/index.ts';
import { holdOutsideText } from '#main/lib/index.ts';
import { toolRegistry } from '#main/tools/index.ts';
import {
  valueInWords,
  type ApprovalFact,
  type ApprovalPresentationInput,
  type KnownOfCall,
} from '#shared/approval/index.ts';
import { isEmailAddress } from '#shared/emailAddresses.ts';
import { textOf } from '#shared/isRecord.ts';
import { readableName } from '#shared/readableName.ts';
import { isReadOnlySideEffect } from '#shared/schemas/toolContract.ts';
import { textsIn } from '#shared/textsIn.ts';
import { bareToolName, connectionIdOfTool } from '#shared/toolNames.ts';
import { unaskedPeopleOf } from '../guards/dispatch/allowedMessages.ts';
import { newPeopleIn } from '../guards/dispatch/whoGets.ts';
import { emailNames, emailSenders, emailsTaken, namesEmails } from './emailNames.ts';
import { fileOfCall } from './fileOfCall.ts';
import { toldOfNumbers } from './numbersOfCall.ts';
import { LOOK_UP_MS, thingsOfCall, UNREAD } from './thingsOfCall.ts';

type Args = Record<string, unknown>;

/** What the arguments of a call do not say and its card must: where it goes, what its ids mean, what it sets off. */
export async function knownOfCall(
  workspaceId: string,
  toolName: string,
  args: Args,
): Promise<Pick<ApprovalPresentationInput, 'connectionName' | 'integrationId' | 'known'>> {
  // A name without a connection id belongs to a built-in tool, which needs no server.
  const connectionId = connectionIdOfTool(toolName);
  if (connectionId === undefined) {
    const known = knownOfBuiltIn(workspaceId, toolName, args);
    const emails = toolName === 'book_receipts' ? await emailsTaken(workspaceId, args) : [];
    // The emails take the place of `about` without loss, since `knownOfBuiltIn` fills it for
    // `run_playbook` and `update_playbook` only.
    return { known: emails.length > 0 ? { ...known, about: emails } : known };
  }
  // The row may be missing. The call is then still described, without the connection's name and
  // integration.
  const row = getDb()
    .select({ connectionName: connections.name, config: connections.config })
    .from(connections)
    .where(eq(connections.id, connectionId))
    .get();
  const integrationId = getIntegrationId(row?.config) ?? undefined;
  const { description, contract, inputSchema } = mcpBridge.findMcpToolEntry(toolName) ?? {};
  const mails = await emailNames(connectionId, integrationId, args);
  // A tool without a contract counts as destructive, so an unknown tool gets the full look-up and
  // not the short one of a reading tool.
  const isActing = !isReadOnlySideEffect(contract?.sideEffects ?? 'destructive');
  const isBrowser = integrationId === BROWSER_INTEGRATION_ID;
  const place = { connectionId, ...(row && { connectionName: row.connectionName }) };
  // Looks things up only for a call that acts, outside the browser, and only when its ids were not
  // already explained as emails. Otherwise this is `false` or undefined, which adds nothing when
  // spread below.
  const things = isActing && !isBrowser && !mails && (await thingsOfCall(place, toolName, args));
  const names = { ...things, ...mails };
  // One fact at most: the senders are looked up only when there is nothing to say about
  // unsubscribing.
  const about =
    (await howItLeaves(connectionId, toolName, args)) ??
    (await emailSenders(connectionId, integrationId, args));
  const isLocal = integrationId === LOCAL_FILES;
  const file = isLocal ? await fileOfCall(connectionId, toolName, args) : {};
  // A filter that forwards all mail is no message, and a draft names its people itself. A file goes to nobody.
  const newPeople = isActing && !isLocal ? newPeopleIn(workspaceId, { ...args, things }) : [];
  // Parts with nothing to tell are mostly left out as properties instead of being set to something
  // empty. `file` is spread last, so its fields win over those of the same name.
  return {
    ...(row && { connectionName: row.connectionName }),
    ...(integrationId && { integrationId }),
    known: {
      ...(description && { description }),
      ...(contract && { effect: contract.sideEffects }),
      ...(isActing && !isBrowser && { numbers: toldOfNumbers(args, inputSchema) }),
      ...(Object.keys(names).length > 0 && { names }),
      ...(newPeople.length > 0 && { newPeople }),
      ...(about && { about: [about] }),
      ...file,
    },
  };
}

/**
 * Whether a draft or a page that a call names holds something else than the owner was told. What is new each time that
 * it is read says nothing.
 */
export async function haveThingsChanged(
  { toolName, args, integrationId }: Pick<ApprovalPresentationInput, 'toolName' | 'args' | 'integrationId'>,
  { names = {} }: KnownOfCall = {},
): Promise<boolean> {
  const connectionId = connectionIdOfTool(toolName);
  // Without names there is nothing that the owner was told and that could differ now.
  const isTold = connectionId !== undefined && Object.keys(names).length > 0;
  if (!isTold || namesEmails(integrationId, args)) return false;
  const look = () => thingsOfCall({ connectionId }, toolName, args);
  // An id that is missing on either side falls back to `UNREAD`. A failed look-up, then or now, is
  // therefore never taken for a change.
  const isRead = (text = UNREAD) => !text.startsWith(UNREAD);
  const now = await look();
  const changed = Object.keys(now).filter(
    (id) => isRead(now[id]) && isRead(names[id]) && now[id] !== names[id],
  );
  if (changed.length === 0) return false;
  // The second look sorts out texts that differ at each reading. Told "A", then read "B" and "B"
  // again: changed. Told "A", then read "B" and "C": not counted. It costs another round of
  // look-ups, so it is made only after a difference.
  const again = await look();
  return changed.some((id) => again[id] === now[id]);
}

const UNSUBSCRIBE = 'gmail_unsubscribe';

/** The sender of a list has chosen the address that the owner will write to. */
async function howItLeaves(
  connectionId: string,
  toolName: string,
  { messageId }: Args,
): Promise<ApprovalFact | undefined> {
  if (bareToolName(toolName) !== UNSUBSCRIBE) return undefined;
  // The same tool is called here before the owner has approved anything; `preview` is all that
  // sets this call apart from the real one.
  const preview = mcpBridge.callTool(connectionId, UNSUBSCRIBE, { messageId, preview: true });
  // Resolves to undefined when the time is up. With `ref: false` the timer does not keep the
  // process alive after the preview has won.
  const late = setTimeout(LOOK_UP_MS, undefined, { ref: false });
  // A late or failed preview gives undefined, so the card goes without this fact instead of
  // failing. The race also handles a rejection that comes after the timer; the preview itself is
  // not cancelled.
  const told = await Promise.race([preview, late]).catch(() => undefined);
  return told && { label: 'How', text: resultText(told) };
}

/**
 * Up to 100 letters, digits, underscores, colons or hyphens. Text with spaces drops out, while a
 * single plain word passes and simply finds no row.
 */
const SAFE_ID = /^[\w:-]{1,100}$/;
/** A table that an agent hands over is full of short texts. */
const MOST_IDS = 50;

/**
 * Goes through arrays and objects to any depth and reads values only, not the names of members.
 */
const idsIn = (value: unknown): string[] => {
  if (typeof value === 'string') return SAFE_ID.test(value) ? [value] : [];
  return typeof value === 'object' && value !== null ? Object.values(value).flatMap(idsIn) : [];
};

const NAMED = [
  [playbooks, playbooks.name],
  [agents, agents.name],
  [artifacts, artifacts.name],
  [datasets, datasets.name],
  [todos, todos.title],
] as const;

function knownOfBuiltIn(workspaceId: string, toolName: string, args: Args): KnownOfCall {
  // Takes the first ids in the order of the arguments; whatever comes after the limit stays
  // unnamed on the card.
  const ids = idsIn(args).slice(0, MOST_IDS);
  const named = NAMED.flatMap(([table, name]) =>
    ids.length === 0
      ? []
      : getDb()
          .select({ id: table.id, name })
          .from(table)
          .where(and(inArray(table.id, ids), eq(table.workspaceId, workspaceId)))
          .all(),
  );
  // Of two pairs with the same id the later wins, so a tool's name goes before that of a row.
  const names = Object.fromEntries([...named.map(({ id, name }) => [id, name]), ...toolNamesIn(ids)]);
  const effect = toolRegistry.getSideEffects(toolName);
  const current = currentValues(workspaceId, toolName, args);
  return {
    ...(Object.keys(names).length > 0 && { names }),
    ...(effect && { effect }),
    ...(current && { current }),
    ...(toolName === 'run_playbook' && { about: aboutWorkflow(workspaceId, textOf(args.playbookId) ?? '') }),
    ...(toolName === 'update_playbook' && { about: whatStaysAllowed(textOf(args.id) ?? '') }),
  };
}

/** What an agent would get to use. */
const toolNamesIn = (ids: readonly string[]) =>
  ids.flatMap((id) => {
    // Only ids of tools that the bridge knows get a name, in the form "Post: " and the readable
    // tool name.
    const connectionId = connectionIdOfTool(id);
    if (connectionId === undefined || !mcpBridge.findMcpToolEntry(id)) return [];
    const { name } = connections;
    const row = getDb().select({ name }).from(connections).where(eq(connections.id, connectionId)).get();
    return row ? [[id, `${row.name}: ${readableName(bareToolName(id))}`]] : [];
  });

/** Of what a call changes, as it stands now. */
const CHANGED = { update_playbook: playbooks, update_agent: agents, update_todo: todos } as const;

function currentValues(
  workspaceId: string,
  toolName: string,
  args: Args,
): Record<string, string> | undefined {
  // `hasOwn` keeps names that each object inherits, such as `toString`, from counting as tools.
  if (!Object.hasOwn(CHANGED, toolName)) return undefined;
  const table = CHANGED[toolName as keyof typeof CHANGED];
  const id = textOf(args.id) ?? textOf(args.playbookId) ?? '';
  const row: Args | undefined = getDb()
    .select()
    .from(table)
    .where(and(eq(table.id, id), eq(table.workspaceId, workspaceId)))
    .get();
  // Keeps the arguments that are also columns of the row. For `{ id: 'beds', instructions: 'All
  // flats.' }` only the stored `instructions` are told beside the new ones. Without a row the
  // result is an empty record.
  const changed = Object.keys(args).filter((name) => row && Object.hasOwn(row, name) && name !== 'id');
  return Object.fromEntries(changed.map((name) => [name, valueInWords(row?.[name])]));
}

/** What the owner has allowed goes on with the words that he approves now. */
function whatStaysAllowed(playbookId: string): ApprovalFact[] {
  const people = unaskedPeopleOf(playbookId);
  return people.length > 0 ? [{ label: 'Still writes without asking to', text: people.join('\n') }] : [];
}

const emailAddressesOf = (value: unknown): string[] => [
  ...new Set(
    [...textsIn(value)]
      .flatMap((text) => text.split(/[\s<>()[\]"'“”,;:]+/))
      .map((word) => word.replace(/\.+$/, ''))
      .filter((word) => word.includes('@') && isEmailAddress(word)),
  ),
];

/** What a workflow will do, step by step, and what that has cost before. */
function aboutWorkflow(workspaceId: string, id: string): ApprovalFact[] {
  const playbook = getDb()
    .select()
    .from(playbooks)
    .where(and(eq(playbooks.id, id), eq(playbooks.workspaceId, workspaceId)))
    .get();
  if (!playbook) return [];
  const { description, instructions } = playbook;
  // A step's name says whatever its writer liked.
  const isOwners = !holdOutsideText([id]);
  // Gives lines such as "1. Thank the customers (asks you first)". The instructions follow only
  // when the workflow holds outside text and the step has some.
  const steps = (playbook.steps ?? []).map(({ name, instructions: told, approvalMode }, place) => {
    const asks =
      approvalMode === 'before' ? ' (asks you first)' : approvalMode === 'after' ? ' (then asks you)' : '';
    return `${place + 1}. ${name}${asks}${isOwners || !told ? '' : `:\n${told}`}`;
  });
  const does = steps.length > 0 ? steps.join('\n') : (textOf(instructions) ?? textOf(description));
  // Searches the whole steps, also where their instructions are not printed above, so an address
  // behind a harmless step name still shows.
  const people = emailAddressesOf([playbook.steps, instructions]);
  // Averages completed runs that cost something: $0.10 and $0.30 give "About $0.20", and a run at
  // zero does not pull it down. Without such runs the fact is left out.
  const [usual] = getDb()
    .select({ cost: avg(workflowRuns.cost).mapWith(Number) })
    .from(workflowRuns)
    .where(
      and(eq(workflowRuns.playbookId, id), eq(workflowRuns.status, 'completed'), gt(workflowRuns.cost, 0)),
    )
    .all();
  return [
    ...(does ? [{ label: 'What it does', text: does }] : []),
    ...(people.length > 0 ? [{ label: 'Names these addresses', text: people.join('\n') }] : []),
    ...(usual?.cost ? [{ label: 'Cost', text: `About $${usual.cost.toFixed(2)}, as in earlier runs` }] : []),
  ];
}
