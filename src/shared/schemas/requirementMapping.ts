import { stableJson } from '../canonicalJson.ts';
import { type AuthoringRequirements, AuthoringRequirementsSchema } from './authoringRequirements.ts';
import { type SessionRequirements, SessionRequirementsSchema } from './sessionRequirements.ts';

type CompilerSource = AuthoringRequirements['sources'][number];
type SessionSource = SessionRequirements['sources'][number];
type CompilerInput = AuthoringRequirements['inputs'][number];
type SessionInput = SessionRequirements['inputs'][number];
type CompilerShape = AuthoringRequirements['output']['shape'];
type CompilerDestination = AuthoringRequirements['output']['destination']['kind'];
type SessionShape = SessionRequirements['outputShape'];
type SessionDestination = SessionRequirements['outputDestination']['kind'];

const IR_SHAPE_TO_SESSION: Record<CompilerShape, SessionShape> = {
  artifact: 'artifact',
  email: 'email',
  slack_message: 'slack_message',
  file: 'file',
  // The owner's form has no word for records; the compiler's own stays in the semantic context.
  records: 'artifact',
  none: 'none',
};

const SESSION_SHAPE_TO_IR: Record<SessionShape, CompilerShape> = {
  artifact: 'artifact',
  email: 'email',
  slack_message: 'slack_message',
  file: 'file',
  none: 'none',
  skipped: 'none',
};

const DEST_KIND_MAP: Record<CompilerDestination, SessionDestination> = {
  workspace: 'workspace_folder',
  slack: 'slack_channel',
  email: 'email_recipient',
  feed: 'feed',
  // Published records appear as cards of the feed.
  pack_records: 'feed',
  none: 'none',
};

const SESSION_DEST_TO_IR: Record<SessionDestination, CompilerDestination> = {
  workspace_folder: 'workspace',
  slack_channel: 'slack',
  email_recipient: 'email',
  feed: 'feed',
  none: 'none',
  skipped: 'none',
};

const INPUT_TYPE_MAP: Record<CompilerInput['type'], SessionInput['type']> = {
  text: 'string',
  number: 'number',
  boolean: 'string',
  select: 'enum',
  date: 'date',
};

const SESSION_INPUT_TYPE_TO_IR: Record<SessionInput['type'], CompilerInput['type']> = {
  string: 'text',
  number: 'number',
  date: 'date',
  enum: 'select',
};

function sessionCadence(cadence: AuthoringRequirements['cadence']): SessionRequirements['cadence'] {
  return cadence.kind === 'schedule' ? { kind: 'cron', expression: cadence.cron } : { kind: cadence.kind };
}

/** The owner's form of what the compiler works from. Throws the validation error of a broken record. */
export function irRequirementsToSession(ir: AuthoringRequirements): SessionRequirements {
  const { destination, shape } = ir.output;
  return SessionRequirementsSchema.parse({
    semanticContext: ir,
    cadence: sessionCadence(ir.cadence),
    sources: ir.sources.map(({ label, connectionId, url }) => ({ label, connectionId, webUrl: url })),
    outputShape: IR_SHAPE_TO_SESSION[shape],
    outputDestination: { kind: DEST_KIND_MAP[destination.kind], target: destination.target },
    inputs: ir.inputs.map((input) => ({
      name: input.name,
      type: INPUT_TYPE_MAP[input.type],
      description: input.label,
      sampleValue: input.sampleValue ?? input.defaultValue,
    })),
    constraints: ir.constraints,
    examples: ir.examples,
  } satisfies Record<keyof Omit<SessionRequirements, 'surfaceToPulse'>, unknown>);
}

function compilerCadence(
  cadence: SessionRequirements['cadence'],
  context: AuthoringRequirements['cadence'] | undefined,
): AuthoringRequirements['cadence'] {
  switch (cadence.kind) {
    case 'cron':
      // The same schedule keeps the time zone and the wording that the owner agreed to.
      if (context?.kind === 'schedule' && context.cron === cadence.expression) return context;
      return {
        kind: 'schedule',
        cron: cadence.expression,
        timezone: 'UTC',
        humanLabel: 'Cron schedule',
      };
    case 'skipped':
      return { kind: 'skipped' };
    // Plain rhythms become a schedule when the playbook is saved; the compiler needs to know nothing of them.
    case 'manual':
    case 'daily':
    case 'weekly':
    case 'monthly':
      return { kind: 'manual' };
  }
}

interface Pair<Entry, Known> {
  entry: Entry;
  /** What the compiler knew of the entry before the owner's edits. */
  match: Known | undefined;
  id: string;
}

/** Pairs each entry with its first counterpart that no earlier entry has taken. */
function pairUp<Entry, Known extends { id: string }>(
  entries: readonly Entry[],
  known: readonly Known[] = [],
  isSame: (entry: Entry, candidate: Known) => boolean,
  idPrefix: string,
): Pair<Entry, Known>[] {
  const left = [...known];
  const matches = entries.map((entry) => {
    const at = left.findIndex((candidate) => isSame(entry, candidate));
    return at === -1 ? undefined : left.splice(at, 1)[0];
  });
  // Operations refer to sources and inputs by id: a new entry must not take the id of one that stayed.
  const taken = new Set(matches.map((match) => match?.id));
  return entries.map((entry, position) => {
    const match = matches[position];
    if (match) return { entry, match, id: match.id };
    let number = position;
    while (taken.has(`${idPrefix}${number}`)) number++;
    const id = `${idPrefix}${number}`;
    taken.add(id);
    return { entry, match, id };
  });
}

function isSameSource(source: SessionSource, known: CompilerSource): boolean {
  return (
    source.label === known.label && source.connectionId === known.connectionId && source.webUrl === known.url
  );
}

function sourceKind({ webUrl, connectionId }: SessionSource): CompilerSource['kind'] {
  if (webUrl) return 'web_source';
  return connectionId ? 'mcp_tool' : 'user_input';
}

function compilerSource({ entry, match, id }: Pair<SessionSource, CompilerSource>): CompilerSource {
  return {
    ...match,
    id,
    label: entry.label,
    connectionId: entry.connectionId,
    url: entry.webUrl,
    selectedByUser: match?.selectedByUser ?? false,
    kind: match?.kind ?? sourceKind(entry),
  };
}

function compilerInput({ entry, match, id }: Pair<SessionInput, CompilerInput>): CompilerInput {
  const keepsType = match && INPUT_TYPE_MAP[match.type] === entry.type;
  return {
    ...match,
    id,
    name: entry.name,
    type: keepsType ? match.type : SESSION_INPUT_TYPE_TO_IR[entry.type],
    label: entry.description || entry.name,
    required: match?.required ?? false,
    sampleValue: entry.sampleValue,
    options: entry.enumOptions?.length ? entry.enumOptions : match?.options,
  };
}

/**
 * What the compiler works from after the owner's edits: whatever the owner left alone keeps its identity
 * from the semantic context. Throws the validation error of a broken record.
 */
export function sessionRequirementsToAuthoringRequirements(
  session: SessionRequirements,
): AuthoringRequirements {
  const context = session.semanticContext;
  const { kind, target } = session.outputDestination;
  const known = context?.output.destination;
  return AuthoringRequirementsSchema.parse({
    cadence: compilerCadence(session.cadence, context?.cadence),
    entity: context?.entity,
    window: context?.window,
    sources: pairUp(session.sources, context?.sources, isSameSource, 'src_').map(compilerSource),
    output: {
      shape: SESSION_SHAPE_TO_IR[session.outputShape],
      destination: {
        ...(known && DEST_KIND_MAP[known.kind] === kind ? known : { kind: SESSION_DEST_TO_IR[kind] }),
        target,
      },
    },
    inputs: pairUp(session.inputs, context?.inputs, (input, known) => input.name === known.name, 'inp_').map(
      compilerInput,
    ),
    constraints: session.constraints,
    examples: session.examples,
  } satisfies Record<keyof AuthoringRequirements, unknown>);
}

/**
 * A session's requirements for the compiler, the step tests and the judge. The planner's own record says more
 * than the owner's form can, so it stands until the owner changes something.
 */
export function compilerRequirementsOf(session: SessionRequirements): AuthoringRequirements {
  const context = session.semanticContext;
  const { surfaceToPulse } = session;
  const isUnchanged =
    context && stableJson({ ...irRequirementsToSession(context), surfaceToPulse }) === stableJson(session);
  return isUnchanged ? context : sessionRequirementsToAuthoringRequirements(session);
}
