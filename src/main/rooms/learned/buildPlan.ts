/*
 * Turns the sketch of a finished room turn into a semantic plan and the authoring requirements
 * that go with it. The sketch's ops split at the step that filters out seen items: what stands
 * before it becomes separate sources, one per query, joined when there are several, and the rest
 * runs as a chain behind them. An emit step in the sketch makes the output cards and can name
 * their record type; without one the output is an artifact. The sketch's constraints go both to
 * the ranking step and to the requirements.
 */
import { qualifiedToolName } from '#main/connections/index.ts';
import { countOf } from '#shared/countOf.ts';
import { generateId } from '#shared/ids.ts';
import { textOf } from '#shared/isRecord.ts';
import { getPackRecordType } from '#shared/packs/index.ts';
import {
  derived,
  extracted,
  HANDS_ON_RECORDS,
  inSequence,
  operation,
} from '#shared/packs/seeds/seedBuilders.ts';
import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import { SEMANTIC_PLAN_VERSION, type SemanticPlan } from '#shared/schemas/semanticPlan.ts';
import { cleanBrief, human } from './describePlan.ts';
import type { Sketch, SketchOp, ToolIdentity } from './sketch.ts';

/**
 * Used when a lookback is found but its number comes to zero, as in newer_than:0d.
 */
const DEFAULT_DAYS = 7;
/**
 * The letter d is absent, because a unit not found here counts as one day.
 */
const DAYS: Readonly<Record<string, number>> = { w: 7, m: 30, day: 1, week: 7, month: 30, year: 365 };
/**
 * Groups 1 and 2 hold a count and its unit, group 3 a named range from the tool arguments, group 4
 * the count in "last 10 days". One alternative matches, so the groups of the others stay
 * undefined.
 */
const LOOKBACK = /newer_than:(\d+)([dwm])|time_range"?:\s*"?(day|week|month|year)|\blast\s+(\d+)\s+days?\b/i;

const TITLES: Readonly<Record<SketchOp['type'], string>> = {
  search_records: 'Search',
  filter_unseen: 'Skip what was seen before',
  fetch_records: 'Read each candidate',
  rank_records: 'Judge each item',
  stage_records: 'Keep what was judged',
  emit_records: 'Publish the cards',
  draft_artifact: 'Write the digest',
};

/** How far back a run looks: as far as the room did. */
export function windowFor({ ops, archetype }: Sketch): NonNullable<AuthoringRequirements['window']> {
  // Arguments are searched as JSON text, which is why the pattern allows for quotes around
  // time_range and its value.
  const searched = ops
    .filter(({ type }) => type === 'search_records')
    .flatMap(({ queries, toolArgs }) => [...queries, JSON.stringify(toolArgs)]);
  const match = LOOKBACK.exec(searched.join(' '));
  // Without a stated period, a watcher picks up from its last run and other archetypes get no
  // window.
  if (!match) return { kind: archetype === 'monitoring_watcher' ? 'since_last_run' : 'none' };
  const [, amount, unit = '', range, last] = match;
  // newer_than:2w gives 2 × 7 = 14, newer_than:3d gives 3 × 1 = 3, a time_range of month gives 30,
  // and "last 10 days" has an empty unit and gives 10 × 1 = 10. The first match in the joined text
  // decides.
  const days = range ? DAYS[range.toLowerCase()] : Number(amount ?? last) * (DAYS[unit] ?? 1);
  return { kind: 'lookback_days', days: days || DEFAULT_DAYS, description: 'observed in the room run' };
}

const humanTool = (name: string) => `the ${name} tool`;

function opGoal({ type, tool, queries, callCount }: SketchOp, sketch: Sketch, entity: string): string {
  const { constraints, provenance } = sketch;
  switch (type) {
    case 'search_records': {
      // JSON quoting marks where each query ends, even when it holds quotes or commas itself.
      const asked = queries.length > 0 ? ` — query: ${queries.map((q) => JSON.stringify(q)).join(', ')}` : '';
      return `Run ${tool ? humanTool(tool.name) : 'the search'} exactly as the room did${asked}. Parse each result into a ${entity} record with a stable id.`;
    }
    case 'fetch_records':
      return `Read each candidate in full with ${tool ? humanTool(tool.name) : 'the fetch tool'} before judging — the room read ${countOf(callCount, 'item')} this way; never judge from a snippet alone.`;
    case 'filter_unseen':
      return 'Drop items already surfaced in a previous run and continue ONLY with unseen ones. If nothing is unseen, stop quietly and emit nothing.';
    case 'rank_records': {
      const rules =
        constraints.length > 0 ? ` (${countOf(constraints.length, 'rule')} attached as constraints)` : '';
      return `Judge each item against the standing rules for ${provenance.programId ? 'this program' : 'this room'}${rules}. Score what clears the bar; score 0 for what does not, with a one-sentence reason.`;
    }
    case 'stage_records':
      return 'Persist every item you processed to the run collection with its judgment fields merged, so the next run does not re-read or re-judge it.';
    case 'emit_records':
      return 'Publish each item that cleared the bar as its own card; emit nothing for the rest. Finish with a one-line summary of the run.';
    case 'draft_artifact':
      return 'Write a short digest listing only the items that cleared the bar — title, source link, one-line why — in the same list shape the room used.';
  }
}

/** With its connection: of two mailboxes, the job reads the one that the room read. */
const fullName = ({ name, connectionId }: ToolIdentity) =>
  connectionId ? qualifiedToolName(connectionId, name) : name;

function operationsOf(sketch: Sketch, entity: string) {
  const build = (op: SketchOp, id: string) =>
    operation({
      id,
      type: op.type,
      title: op.type === 'search_records' && op.tool ? `Search ${human(op.tool.name)}` : TITLES[op.type],
      goal: opGoal(op, sketch, entity),
      inferredTools: op.tool ? [fullName(op.tool)] : [],
      toolArgs: op.toolArgs,
      ...(op.type === 'rank_records' && { constraints: sketch.constraints }),
      ...(op.type === 'filter_unseen' && { onEmpty: 'skip_downstream' }),
      ...(op.type !== 'emit_records' && op.type !== 'draft_artifact' && { outputContract: HANDS_ON_RECORDS }),
    });
  // Relies on the sketch holding a filter_unseen op, as both slices below cut at its index.
  const filterAt = sketch.ops.findIndex(({ type }) => type === 'filter_unseen');
  // A step makes one call, so each query is a source of its own.
  const sources = sketch.ops.slice(0, filterAt).flatMap((op, at) => {
    // An op without queries stays one source with its own arguments.
    if (op.queries.length === 0) return build(op, `op_source_${at}`);
    // Op 0 with two queries becomes op_source_0_0 and op_source_0_1. A search gets its text as
    // query; for another type the text is the address to open and goes into the arguments as url.
    return op.queries.map((query, nth) => ({
      ...build({ ...op, queries: [query] }, `op_source_${at}_${nth}`),
      ...(op.type === 'search_records' ? { query } : { toolArgs: { ...op.toolArgs, url: query } }),
    }));
  });
  const join = operation({
    id: 'op_join',
    type: 'aggregate',
    title: 'Join the results',
    goal: 'Join what the sources gave into one list, each item once.',
    dependsOn: sources.map(({ id }) => id),
    outputContract: HANDS_ON_RECORDS,
  });
  const found = sources.length > 1 ? [...sources, join] : sources;
  const rest = sketch.ops.slice(filterAt).map((op, at) => build(op, `op_${op.type}_${at}`));
  // The chain hangs on the last entry of found, which is the join or, when there is one source,
  // that source. Adding a step after the join would break this.
  return [...found, ...inSequence(rest, found.at(-1)?.id)];
}

interface PlanInput {
  sketch: Sketch;
  programId: string;
  programName: string;
  title: string;
  cadence: AuthoringRequirements['cadence'];
}

export function buildPlan({ sketch, programId, programName, title, cadence }: PlanInput) {
  // Undefined when the turn published no cards, which selects the artifact output below.
  const emit = sketch.ops.find(({ type }) => type === 'emit_records')?.toolArgs;
  const recordType = textOf(emit?.recordType);
  // The fallback serves the entity alone; the output's recordType stays undefined when the cards
  // name none.
  const entity = recordType ?? 'finding';
  const own = [
    extracted('id', 'string', true),
    extracted('title', 'string', true),
    extracted('url', 'url'),
    derived('score', 'number'),
    derived('whyItMatters', 'string'),
  ];
  // Adds the card type's own fields as strings, leaving out names that the base list already has,
  // so that none is declared twice. An unknown type adds nothing.
  const ofCard = (getPackRecordType(entity)?.fields ?? [])
    .filter(({ key }) => !own.some(({ name }) => name === key))
    .map(({ key }) => derived(key, 'string'));
  // A blank ask leaves cleanBrief empty, and the objective then names the program instead.
  const semanticPlan: SemanticPlan = {
    version: SEMANTIC_PLAN_VERSION,
    archetype: sketch.archetype,
    title,
    objective: cleanBrief(sketch.ask) || `Repeat what ${programName} did.`,
    operations: operationsOf(sketch, entity),
  };
  const requirements: AuthoringRequirements = {
    cadence,
    sources: [],
    entity: {
      type: entity,
      // Its own, so that one workflow does not hide items from another, and a new name forgets nothing.
      dedupStream: `learned:${programId}:${generateId()}`,
      identityHint: 'id',
      changesIn: [],
      fieldShape: [...own, ...ofCard],
    },
    window: windowFor(sketch),
    output: emit
      ? { shape: 'records', destination: { kind: 'pack_records', packId: textOf(emit.packId), recordType } }
      : { shape: 'artifact', destination: { kind: 'workspace' } },
    inputs: [],
    constraints: sketch.constraints,
    examples: [],
  };
  return { semanticPlan, requirements };
}
