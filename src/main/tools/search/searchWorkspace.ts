/*
 * Finds things in a workspace by text and returns them as one list of hits, best first. The tool's
 * run hands the query to findInWorkspace, which calls collect once for each type asked for. There
 * ftsSearch gives ranked ids, the type's own read loads those that may be shown, and the first few
 * are scored and given a snippet. In a room one access set limits the ids of every type.
 * Afterwards run may record an empty search as a gap, and it adds papers that came later than
 * those found.
 */
import { eq } from 'drizzle-orm';
import { z } from 'zod';
import type { AgentTask } from '#main/contracts/agents.ts';
import { getDb, knowledgeDocs } from '#main/db/index.ts';
import { recordGapSignal } from '#main/knowledge/index.ts';
import { ftsSearch, keywordScore } from '#main/lib/index.ts';
import { programRooms, type ProgramRoomAccessSet } from '#main/rooms/directory/index.ts';
import { isGuideline } from '#shared/knowledge/index.ts';
import { defineTool } from '../registry/defineTool.ts';
import type { ToolExecutionContext } from '../registry/toolDefinition.ts';
import { oneOfOrNone, wantedText } from '../support/parseInput.ts';
import { searchableTypes, type SearchableType, type SearchableTypeName } from './searchableTypes.ts';
import { queryTokens, snippetAround } from './snippets.ts';
import { tellLaterPapers } from './tellLaterPapers.ts';

/** Matches taken from the index for each type, and how many of them are shown. */
const FTS_FETCH = 50;
const PER_TYPE_LIMIT = 5;
/**
 * Worth about ten places in the index, since one place costs 1/51.
 */
const NAME_BONUS = 0.2;

export interface WorkspaceHit {
  entityType: string;
  id: string;
  name: string;
  description?: string;
  /** Left out where the description says it already. */
  snippet?: string;
  section?: string;
  /** Of a paper. */
  changedOn?: string;
  /**
   * Rounded to two decimals. The first place scores 1, or 1.2 when the name matches too; the
   * fiftieth scores 0.04 without the bonus.
   */
  score: number;
}

interface Search {
  query: string;
  tokens: string[];
  workspaceId: string;
  task: AgentTask;
  /** In a room only what the room may read is found. */
  access?: ProgramRoomAccessSet;
}

/**
 * The order of the keys also settles ties: the sort is stable, so of equal scores the type listed
 * first comes first.
 */
const typeNames = Object.keys(searchableTypes) as SearchableTypeName[];

export const searchWorkspace = defineTool({
  name: 'search_workspace',
  description:
    'Search this workspace by what things are called and say: documents, knowledge, to-dos, memories, playbooks, agents, datasets, and the records of packs, such as tenders or watched stocks. Look here before you say that something is not known. Name the matter in all the words that a paper may have for it. Of papers that differ, the latest holds. Open a hit with get_entity.',
  input: z.object({ query: wantedText, entityType: oneOfOrNone([...typeNames, 'any']) }),
  permissionCategory: 'read_artifacts',
  parallelSafe: true,
  reliability: 'idempotent_read',
  sideEffects: 'internal_read',
  riskLevel: 'low',
  cacheableTtlSeconds: 60,
  mockResponse: {
    matches: [
      {
        entityType: 'playbook',
        id: 'pb-mock-1',
        name: 'Sample Playbook',
        description: 'Synthetic match.',
        score: 0.85,
      },
      {
        entityType: 'artifact',
        id: 'art-mock-1',
        name: 'Sample Artifact',
        description: 'Synthetic match.',
        score: 0.72,
      },
    ],
    count: 2,
    synthetic: true,
  },
  run(input, context) {
    const query = input.query.trim();
    // Both 'any' and a left-out type give undefined here, which means all types.
    const entityType = typeNames.find((name) => name === input.entityType);
    const matches = findInWorkspace(query, entityType, context);
    if (matches.length === 0 && !entityType) noteEmptySearch(query, context);
    const paperIds = matches.filter((match) => match.entityType === 'context_file').map(({ id }) => id);
    // This call has an effect: the papers it returns count as told for the rest of the turn and
    // use up its room for characters.
    const { papers } = tellLaterPapers(paperIds, context);
    return { matches, count: matches.length, ...(papers.length > 0 && { laterPapers: papers }) };
  },
});

/** Only a search of all that the workspace holds shows that it lacks something. */
function noteEmptySearch(question: string, context: ToolExecutionContext): void {
  const { workspaceId, task, authoringSessionId = task.authoringSessionId } = context;
  // A room sees only its own share, so finding nothing there proves no gap. Questions from
  // private, incognito and authoring work are not recorded either.
  if (task.roomScope || task.private || task.incognito || authoringSessionId) return;
  const { runId, sessionId, agentId } = task;
  recordGapSignal({ workspaceId, kind: 'retrieval_empty', question, runId, sessionId, agentId });
}

function findInWorkspace(
  query: string,
  entityType: SearchableTypeName | undefined,
  { workspaceId, task }: ToolExecutionContext,
): WorkspaceHit[] {
  const access = task.roomScope && programRooms.getProgramRoomAccessSet(workspaceId, task.roomScope);
  const search: Search = { query, tokens: queryTokens(query), workspaceId, task, ...(access && { access }) };
  return (entityType ? [entityType] : typeNames)
    .flatMap((name) => collect(name, search))
    .toSorted((a, b) => b.score - a.score);
}

function collect(entityType: SearchableTypeName, search: Search): WorkspaceHit[] {
  const { query, tokens, workspaceId } = search;
  const type: SearchableType = searchableTypes[entityType];
  const candidateIds = candidatesOf(entityType, search);
  // An empty list means that nothing may be found, while undefined means no limit, so only the
  // former ends the search here.
  if (candidateIds?.length === 0) return [];

  const ids = ftsSearch(query, type.ftsType, {
    limit: FTS_FETCH,
    broaden: true,
    ...(!type.everyWorkspace && { workspaceId }),
    ...(candidateIds && { candidateIds }),
  }).map(({ id }) => id);
  if (ids.length === 0) return [];

  // Rows come back from the database in no promised order. The map lets the walk over ids below
  // restore the ranking and drop ids that read refused, such as archived things still in the
  // index.
  const found = new Map(type.read(ids, search.task).map((thing) => [thing.id, thing]));
  return ids
    .flatMap((id, position) => {
      const thing = found.get(id);
      return thing ? [{ thing, position }] : [];
    })
    .slice(0, PER_TYPE_LIMIT)
    .map(({ thing, position }) => {
      // This runs after the cut to five, so long texts are read for shown hits alone. The name
      // bonus therefore can't bring a sixth thing in; it only moves the five among the hits of
      // other types.
      const { snippet, section } = thing.located?.(query) ?? {
        snippet: snippetAround(thing.text?.() ?? thing.description ?? '', tokens),
      };
      const isNamed = keywordScore(query, [thing.name]) > 0;
      // The position is the one in the index, counted before refused ids fell out. At position 10
      // a match scores 1 - 10/51 = 0.80, or 1.00 with its name matched, level with an unnamed
      // first match.
      const score = 1 - position / (FTS_FETCH + 1) + (isNamed ? NAME_BONUS : 0);
      // The marks of omission are taken off before the comparison, as the description itself
      // doesn't hold them. A snippet cut from the description is thus always left out.
      return {
        entityType: thing.entityType ?? entityType,
        id: thing.id,
        name: thing.name,
        ...(thing.description && { description: thing.description }),
        ...(!thing.description?.includes(snippet.replaceAll(/^…|…$/g, '')) && { snippet }),
        ...(section && { section }),
        ...(thing.changedOn && { changedOn: thing.changedOn }),
        score: Math.round(score * 100) / 100,
      };
    });
}

/** The only ids that count; undefined when all do. */
function candidatesOf(entityType: SearchableTypeName, { access, workspaceId }: Search): string[] | undefined {
  // A type that the room's set doesn't mention gives an empty list, not undefined, which would
  // open the whole workspace to the room.
  if (access) return [...(access.entityIds[entityType] ?? [])];
  // The filter in read comes only after the limit of 50, so by itself it could leave nothing of
  // the rarer kind.
  if (entityType !== 'guideline' && entityType !== 'context_file') return undefined;
  // Both stand in one index: the many of one kind must not crowd out the few of the other.
  return getDb()
    .select({ id: knowledgeDocs.id, folder: knowledgeDocs.folder })
    .from(knowledgeDocs)
    .where(eq(knowledgeDocs.workspaceId, workspaceId))
    .all()
    .filter((doc) => isGuideline(doc) === (entityType === 'guideline'))
    .map(({ id }) => id);
}
