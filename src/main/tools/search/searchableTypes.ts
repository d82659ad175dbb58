/*
 * Says for each type of thing which index it stands in and how rows are read for the ids found
 * there. Each read drops what must not be shown, by status, privacy or scope, and maps the rest to
 * the common shape FoundThing. Costly texts are handed over as functions, which the search calls
 * only for the hits it shows. Documents go further and locate the best section for a query. The
 * keys of the table are also the type names that an agent may ask for.
 */
import { and, eq, inArray, ne, not, or, like, type SQL } from 'drizzle-orm';
import type { SQLiteColumn } from 'drizzle-orm/sqlite-core';
import type { AgentTask } from '#main/contracts/agents.ts';
import {
  agents,
  artifacts,
  connections,
  customTools,
  datasets,
  feedItems,
  getDb,
  knowledgeDocs,
  knowledgeEntities,
  memoryItems,
  playbooks,
  skills,
  todos,
} from '#main/db/index.ts';
import {
  bestSectionFor,
  bestWindow,
  dayOfDoc,
  isMemoryTrue,
  type KnowledgeDocText,
  readingModelFor,
  tellClaims,
} from '#main/knowledge/index.ts';
import { isOfIncognitoChat } from '#main/lib/index.ts';
import {
  AGENT_BUILDER_ID_PREFIX,
  PLANNER_ID_PREFIX,
  ROOM_COORDINATOR_ID_PREFIX,
} from '#shared/schemas/systemAgents.ts';
import { plainTextOf } from '#shared/documents/index.ts';
import { isGuideline } from '#shared/knowledge/index.ts';
import { artifactText } from './artifactText.ts';
import { projectRecordText } from './projectRecordText.ts';
import { SNIPPET_LEN } from './snippets.ts';

/** What a search shows of one thing. The text is read only when the thing is among the best. */
export interface FoundThing {
  id: string;
  name: string;
  /**
   * Left out, the key in the table under which the thing was searched stands in.
   */
  entityType?: string;
  description?: string;
  /** Of a paper: the day of its last change. */
  changedOn?: string;
  /**
   * Without it and without located, the snippet is cut from the description.
   */
  text?(): string;
  /**
   * Takes precedence over text, and can name the section as well.
   */
  located?(query: string): { snippet: string; section?: string };
}

export interface SearchableType {
  /** The index that it stands in. */
  ftsType: string;
  /** Connections belong to the account and are found from every workspace. */
  everyWorkspace?: true;
  /**
   * May return fewer things than ids, and in any order; the caller restores the ranking. The
   * queries here don't check the workspace, so the ids must come from a search that was already
   * limited to it. The task matters only to memories and datasets.
   */
  read(ids: string[], task: Pick<AgentTask, 'private' | 'runId' | 'sessionId'>): FoundThing[];
}

const startsWith = (column: SQLiteColumn, prefix: string): SQL => like(column, `${prefix}%`);

/**
 * Agents are told apart by the prefix of their id alone, so a new kind of system agent needs its
 * prefix here to stay out of the results.
 */
const isSystemAgent = or(
  startsWith(agents.id, PLANNER_ID_PREFIX),
  startsWith(agents.id, AGENT_BUILDER_ID_PREFIX),
  startsWith(agents.id, ROOM_COORDINATOR_ID_PREFIX),
);

/** What was noted on the private route is read there alone. */
export const mayReadNote = ({ private: isPrivate }: Pick<AgentTask, 'private'>): SQL | undefined =>
  isPrivate ? undefined : eq(memoryItems.private, false);

/**
 * Reads both kinds from their shared table; callers must filter by entityType. Each thing keeps
 * its row, so that located can work on it later without a second query.
 */
const readKnowledgeDocs = (ids: string[]): FoundThing[] =>
  getDb()
    .select()
    .from(knowledgeDocs)
    .where(and(inArray(knowledgeDocs.id, ids), eq(knowledgeDocs.active, true)))
    .all()
    .map((doc) => ({
      id: doc.id,
      name: doc.title,
      ...(isGuideline(doc)
        ? { entityType: 'guideline' }
        : { entityType: 'context_file', changedOn: dayOfDoc(doc) }),
      located: (query) => locateInKnowledgeDoc(doc, query),
    }));

/** Where in a document the answer probably stands. */
function locateInKnowledgeDoc(doc: KnowledgeDocText, query: string): { snippet: string; section?: string } {
  const model = readingModelFor(doc);
  // With a single section there is nothing to choose, and the whole text is searched without
  // naming a section.
  const best = model.sections.length > 1 ? bestSectionFor(doc, query, model) : undefined;
  // The window is cut from the chosen section only, so the snippet always belongs to the section
  // named beside it.
  const text = best ? model.text.slice(best.start, best.end) : model.text;
  const snippet = bestWindow(text, query, SNIPPET_LEN);
  if (!best) return { snippet };
  // For a section "2" titled "Fees" this gives: 2 · Fees (open with get_entity section "2").
  return { snippet, section: `${best.id} · ${best.title} (open with get_entity section "${best.id}")` };
}

/** Everything that a workspace search finds, by the name under which an agent asks for it. */
export const searchableTypes = {
  playbook: {
    ftsType: 'playbook',
    read: (ids) =>
      getDb()
        .select()
        .from(playbooks)
        .where(and(inArray(playbooks.id, ids), ne(playbooks.status, 'archived')))
        .all()
        .map(({ id, name, description, instructions }) => ({
          id,
          name,
          description,
          // Only missing instructions fall back to the description; empty ones stay empty.
          text: () => instructions ?? description,
        })),
  },
  agent: {
    ftsType: 'agent',
    // The type of or() allows undefined, which not() doesn't take, hence the check before it. The
    // condition that reaches the query is the negation. An empty description gives way to the
    // role, too.
    read: (ids) =>
      getDb()
        .select()
        .from(agents)
        .where(and(inArray(agents.id, ids), isSystemAgent && not(isSystemAgent)))
        .all()
        .map(({ id, name, role, description }) => ({ id, name, description: description || role })),
  },
  artifact: {
    ftsType: 'artifact',
    // Whole rows are selected because artifactText needs the document when the snippet is cut.
    read: (ids) =>
      getDb()
        .select()
        .from(artifacts)
        .where(
          and(
            inArray(artifacts.id, ids),
            ne(artifacts.type, 'folder'),
            not(isOfIncognitoChat(artifacts.createdBySessionId)),
          ),
        )
        .all()
        .map((document) => ({ id: document.id, name: document.name, text: () => artifactText(document) })),
  },
  guideline: {
    ftsType: 'knowledge_doc',
    // In a room the candidates are not split by folder beforehand, so there this filter alone
    // keeps papers from being listed as guidelines.
    read: (ids) => readKnowledgeDocs(ids).filter(({ entityType }) => entityType === 'guideline'),
  },
  context_file: {
    ftsType: 'knowledge_doc',
    read: (ids) => readKnowledgeDocs(ids).filter(({ entityType }) => entityType === 'context_file'),
  },
  memory: {
    ftsType: 'memory',
    // For a private task mayReadNote gives undefined, which and() skips, so private and other
    // notes are both found. A memory without a title is named by its type: "a_b" becomes "Memory
    // (a b)".
    read: (ids, task) =>
      getDb()
        .select()
        .from(memoryItems)
        .where(
          and(inArray(memoryItems.id, ids), eq(memoryItems.enabled, true), isMemoryTrue(), mayReadNote(task)),
        )
        .all()
        .map(({ id, title, type, content, contentFormat }) => ({
          id,
          name: title ?? `Memory (${type.replace('_', ' ')})`,
          text: () => plainTextOf(content, contentFormat),
        })),
  },
  connection: {
    ftsType: 'connection',
    everyWorkspace: true,
    // The columns already have the shape of a FoundThing, so no mapping follows.
    read: (ids) =>
      getDb()
        .select({ id: connections.id, name: connections.name, description: connections.description })
        .from(connections)
        .where(inArray(connections.id, ids))
        .all(),
  },
  custom_tool: {
    ftsType: 'custom_tool',
    read: (ids) =>
      getDb()
        .select({ id: customTools.id, name: customTools.name, description: customTools.description })
        .from(customTools)
        .where(and(inArray(customTools.id, ids), eq(customTools.status, 'active')))
        .all(),
  },
  todo: {
    ftsType: 'todo',
    // Finished to-dos are still found; only cancelled ones drop out.
    read: (ids) =>
      getDb()
        .select({ id: todos.id, name: todos.title, description: todos.description })
        .from(todos)
        .where(and(inArray(todos.id, ids), ne(todos.status, 'cancelled')))
        .all(),
  },
  skill: {
    ftsType: 'skill',
    // Both conditions must hold: a skill that is switched off is hidden even when it isn't
    // archived.
    read: (ids) =>
      getDb()
        .select()
        .from(skills)
        .where(and(inArray(skills.id, ids), eq(skills.active, true), ne(skills.status, 'archived')))
        .all()
        .map(({ id, name, description, instructions, instructionsFormat }) => ({
          id,
          name,
          description,
          text: () => plainTextOf(instructions, instructionsFormat),
        })),
  },
  knowledge_claim: {
    ftsType: 'claim',
    // The told sentence serves as the name, so a query word anywhere in the claim can earn the
    // name bonus.
    read: (ids) => tellClaims(ids).map(({ id, told }) => ({ id, name: told })),
  },
  knowledge_entity: {
    ftsType: 'knowledge_entity',
    // A missing summary becomes an empty text, and the hit then shows neither description nor
    // snippet.
    read: (ids) =>
      getDb()
        .select()
        .from(knowledgeEntities)
        .where(and(inArray(knowledgeEntities.id, ids), eq(knowledgeEntities.status, 'active')))
        .all()
        .map(({ id, canonicalName, summary }) => ({ id, name: canonicalName, description: summary ?? '' })),
  },
  dataset: {
    ftsType: 'dataset',
    // What another chat or run has read for itself is a copy that nobody keeps up to date.
    read: (ids, { runId, sessionId }) =>
      getDb()
        .select({ id: datasets.id, name: datasets.name, description: datasets.description })
        .from(datasets)
        .where(
          and(
            inArray(datasets.id, ids),
            ne(datasets.status, 'deleted'),
            or(
              eq(datasets.scopeKind, 'workspace'),
              inArray(
                datasets.scopeId,
                [runId, sessionId].filter((id) => id !== undefined),
              ),
            ),
          ),
        )
        .all(),
  },
  record: {
    ftsType: 'feed_record',
    // The record's text is put together from the whole row, and only once the hit is to be shown.
    read: (ids) =>
      getDb()
        .select()
        .from(feedItems)
        .where(and(inArray(feedItems.id, ids), eq(feedItems.state, 'active')))
        .all()
        .map((record) => ({ id: record.id, name: record.headline, text: () => projectRecordText(record) })),
  },
} satisfies Record<string, SearchableType>;

/**
 * Because the table uses satisfies, its literal keys survive and this is a union of exact names. A
 * new entry widens the tool's input and the lookup in a room's access set with it.
 */
export type SearchableTypeName = keyof typeof searchableTypes;
