/*
 * Reads one thing by its id and gives what an agent may see of it, with one reader for each type
 * in a common table. A reader returns undefined when nothing matches, and the caller cannot tell
 * whether the thing is missing, belongs to another workspace or is withheld. Fields are named one
 * by one, so a column added to a table stays out of sight until it is named here. Each result has
 * a name, which some types take from a title, statement or headline.
 */
import { and, eq } from 'drizzle-orm';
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
  knowledgeClaims,
  knowledgeEntities,
  memoryItems,
  playbooks,
  skills,
  todos,
} from '#main/db/index.ts';
import { withValuesWrittenOut } from '#main/lib/index.ts';
import { markdownOf } from '#shared/documents/index.ts';
import { contentTimeOf } from '#shared/schemas/artifact.ts';
import { artifactText } from './artifactText.ts';
import { mayReadNote, type SearchableTypeName } from './searchableTypes.ts';

/** Everything that an agent may know of one thing. */
export type EntityDetails = { name: string } & Record<string, unknown>;

/**
 * The task matters only to the reader of memories, so the other readers leave it out.
 */
type ReadDetails = (workspaceId: string, id: string, task: AgentTask) => EntityDetails | undefined;

/**
 * An id alone is not enough: the row must also be of the given workspace. A reader that drops this
 * condition opens its type to other workspaces.
 */
const isRow = (table: { id: SQLiteColumn; workspaceId: SQLiteColumn }, workspaceId: string, id: string) =>
  and(eq(table.id, id), eq(table.workspaceId, workspaceId));

/** Guidelines and context files are read in parts and stand on their own. */
export const entityDetails: Record<Exclude<SearchableTypeName, 'guideline' | 'context_file'>, ReadDetails> = {
  // The steps and settings are given as they are stored, so that an agent can change a playbook on
  // the basis of what it has read.
  playbook(workspaceId, id) {
    const row = getDb()
      .select()
      .from(playbooks)
      .where(isRow(playbooks, workspaceId, id))
      .get();
    if (!row) return undefined;
    const { name, description, category, status, instructions, steps, inputs, outputs, trigger } = row;
    const { requiredTools, finalOutput, defaultAgentId, guardrails } = row;
    return {
      name,
      description,
      category,
      status,
      instructions,
      // Whoever adds one sends the whole list.
      guardrails,
      steps,
      inputs,
      outputs,
      trigger,
      requiredTools,
      finalOutput,
      defaultAgentId,
    };
  },
  agent(workspaceId, id) {
    const row = getDb()
      .select()
      .from(agents)
      .where(isRow(agents, workspaceId, id))
      .get();
    if (!row) return undefined;
    const { name, role, description, status, permissions, tools, restrictions, memory } = row;
    const { riskTolerance, writingStyle, preferredModel, planApproval, outputLength, citationPolicy } = row;
    return {
      name,
      role,
      description,
      status,
      permissions,
      tools,
      restrictions,
      memory,
      riskTolerance,
      writingStyle,
      preferredModel,
      planApproval,
      outputLength,
      citationPolicy,
    };
  },
  artifact(workspaceId, id) {
    const row = getDb()
      .select()
      .from(artifacts)
      .where(isRow(artifacts, workspaceId, id))
      .get();
    if (!row) return undefined;
    // type also decides below how the text is turned into something readable.
    const { name, type, tags, folder, lastModified } = row;
    // What the owner has typed and not saved is what he sees himself.
    const text = row.draftContent ?? row.content;
    // Tables and slides are stored as structures and need their own way to plain text; the rest
    // becomes markdown, which keeps headings and lists. The draft replaces the content on both
    // ways. Only a draft of null falls back to the saved text, so one that the owner has emptied
    // shows as empty.
    const content =
      type === 'spreadsheet' || type === 'slides'
        ? artifactText({ ...row, content: text })
        : markdownOf(withValuesWrittenOut(text, workspaceId), row.contentFormat);
    // What a revision of it has to name: the time of its text, which a new name or folder does not move.
    return { name, type, tags, folder, lastModified, revision: contentTimeOf(row), content };
  },
  // The rule on who may read a note is part of the query, so a note that this task may not read
  // looks like one that does not exist.
  memory(workspaceId, id, task) {
    const row = getDb()
      .select()
      .from(memoryItems)
      .where(and(isRow(memoryItems, workspaceId, id), mayReadNote(task)))
      .get();
    if (!row) return undefined;
    const { title, type, category, createdAt } = row;
    // A note may have no title, while a name is required, so it becomes an empty text.
    return {
      name: title ?? '',
      type,
      category,
      createdAt,
      content: markdownOf(row.content, row.contentFormat),
    };
  },
  /** Without the configuration, which may hold secrets. Connections belong to the account. */
  connection(_workspaceId, id) {
    const { name, description, status, toolCount, skill } = connections;
    // The lookup goes by the id alone, in contrast to the other readers, which also match the
    // workspace.
    return getDb()
      .select({ name, description, status, toolCount, skill })
      .from(connections)
      .where(eq(connections.id, id))
      .get();
  },
  // The code comes along with the last error, so an agent can see both what a tool does and why it
  // failed.
  custom_tool(workspaceId, id) {
    const { name, description, inputSchema, code, status, lastError } = customTools;
    return getDb()
      .select({ name, description, inputSchema, code, status, lastError })
      .from(customTools)
      .where(isRow(customTools, workspaceId, id))
      .get();
  },
  todo(workspaceId, id) {
    const { title, description, status, priority, dueDate, assignedAgentId, playbookId, completedAt } = todos;
    // The title is selected under the alias name, which lets the row be returned as it is. The
    // readers for claims, entities and records do the same with their own columns.
    return getDb()
      .select({
        name: title,
        description,
        status,
        priority,
        dueDate,
        assignedAgentId,
        playbookId,
        completedAt,
      })
      .from(todos)
      .where(isRow(todos, workspaceId, id))
      .get();
  },
  // The instructions are turned into markdown from the format they are stored in, as the content
  // of a memory is.
  skill(workspaceId, id) {
    const row = getDb()
      .select()
      .from(skills)
      .where(isRow(skills, workspaceId, id))
      .get();
    if (!row) return undefined;
    const { name, description, category, instructions, instructionsFormat } = row;
    return { name, description, category, instructions: markdownOf(instructions, instructionsFormat) };
  },
  // A claim has no title, so its whole statement serves as the name.
  knowledge_claim(workspaceId, id) {
    const { statement, scope, confidence, status, temporalValidity, updatedAt } = knowledgeClaims;
    return getDb()
      .select({ name: statement, scope, confidence, status, temporalValidity, updatedAt })
      .from(knowledgeClaims)
      .where(isRow(knowledgeClaims, workspaceId, id))
      .get();
  },
  knowledge_entity(workspaceId, id) {
    const { canonicalName, type, aliases, summary, status } = knowledgeEntities;
    return getDb()
      .select({ name: canonicalName, type, aliases, summary, status })
      .from(knowledgeEntities)
      .where(isRow(knowledgeEntities, workspaceId, id))
      .get();
  },
  dataset(workspaceId, id) {
    const row = getDb()
      .select()
      .from(datasets)
      .where(isRow(datasets, workspaceId, id))
      .get();
    // A deleted dataset may still have its row, marked by the status. It is treated as missing, so
    // an agent is not sent to query it.
    if (!row || row.status === 'deleted') return undefined;
    const { name, description, rowCount, schemaJson: schema } = row;
    // Describes the columns and the number of rows but holds no rows; the hint names the tool that
    // reads them.
    return { name, description, rowCount, schema, hint: 'Read its rows with query_dataset.' };
  },
  // Records are kept as feed items, so the id has to be that of a feed item.
  record(workspaceId, id) {
    const { headline, teaser, recordType, payload, state, createdAt } = feedItems;
    return getDb()
      .select({ name: headline, teaser, recordType, payload, state, createdAt })
      .from(feedItems)
      .where(isRow(feedItems, workspaceId, id))
      .get();
  },
};
