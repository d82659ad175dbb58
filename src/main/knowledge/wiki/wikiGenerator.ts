/*
 * Writes the wiki pages of entities into the graph's projections, either from stored facts alone
 * or from a model's prose. A source text goes through one model call, is parsed into blocks, and
 * each block becomes a page with edges for its links. The page of a single entity takes its own
 * prompt and falls back to the static page. Both ways end in `writePage`, which refuses to replace
 * a page edited by hand unless it is the one asked for. Facts may change during a model call, so
 * what was read before it is checked again afterwards.
 */
import { setImmediate as breathe } from 'node:timers/promises';
import { and, eq, sql } from 'drizzle-orm';
import { getDb, knowledgeEntities } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { callLLMForText, resolveModelForTask, withinBudget } from '#main/models/index.ts';
import type { KnowledgeEntity } from '../graph/entities.ts';
import { knowledgeCore } from '../graph/knowledgeCore.ts';
import { USER_EDIT_GENERATOR } from '../graph/projections.ts';
import type { SourceKind } from '../graph/sources.ts';
import { factDigest, factLines, perEntityInput, staticPage } from './pageTexts.ts';
import { MAX_BODY_CHARS, parsePages, type ParsedPage } from './parsePages.ts';
import { PER_ENTITY_WIKI_SYSTEM_PROMPT, WIKI_SYSTEM_PROMPT } from './prompts.ts';

const log = createLogger('wiki-generator');

const SOURCE_TOKENS = 2000;
const PER_ENTITY_TOKENS = 1000;

interface WikiPage {
  projectionId: string;
  body: string;
}

interface WrittenPage {
  entityId: string;
  name: string;
  projectionId: string;
}

interface OwnersRequest {
  /** The entity whose page the owner has asked for. No other page that was edited by hand is overwritten. */
  askedFor?: string;
}

/**
 * Checks the workspace as well, because `getEntity` looks up by id alone. Callers treat null as an
 * unknown entity.
 */
function entityOf(workspaceId: string, entityId: string): KnowledgeEntity | null {
  const entity = knowledgeCore.getEntity(entityId);
  // A merged or forgotten entity has no name.
  return entity?.workspaceId === workspaceId && entity.canonicalName ? entity : null;
}

const activeEntities = (workspaceId: string) => {
  const { id, canonicalName, type, status } = knowledgeEntities;
  return getDb()
    .select({ id, canonicalName, type })
    .from(knowledgeEntities)
    .where(and(eq(knowledgeEntities.workspaceId, workspaceId), eq(status, 'active')))
    .orderBy(sql`rowid`)
    .all();
};

/** Finds the entities of a page and its links by name, the oldest of namesakes. All are read once for a page. */
function entityFinder(workspaceId: string): (name: string) => string | undefined {
  const keyOf = (name: string) => name.trim().toLowerCase();
  // Later entries overwrite earlier ones in a Map, so the reversed order lets the oldest win. If
  // rows 1 and 5 are both called "Kestrel", 5 is set first and then replaced by 1.
  const ids = new Map(
    activeEntities(workspaceId)
      .toReversed()
      .map(({ id, canonicalName }) => [keyOf(canonicalName), id]),
  );
  // A blank name finds nothing, even if an entity has a blank name itself.
  return (name) => (name.trim() ? ids.get(keyOf(name)) : undefined);
}

const isEditedByHand = (workspaceId: string, entityId: string): boolean =>
  knowledgeCore.findProjection(workspaceId, 'entity', entityId)?.generator === USER_EDIT_GENERATOR;

/**
 * The one place where this code stores a page. The check and the write run without an await
 * between them, so an edit made during a model call is seen here.
 */
function writePage(
  page: { workspaceId: string; key: string; title: string; body: string; generator: string },
  { askedFor }: OwnersRequest = {},
): WikiPage | null {
  if (page.key !== askedFor && isEditedByHand(page.workspaceId, page.key)) return null;
  // Model prose for a single entity and static pages have not been cut before. The answer carries
  // the cut body, the same as is stored.
  const body = page.body.slice(0, MAX_BODY_CHARS);
  return { projectionId: knowledgeCore.writeProjection({ ...page, kind: 'entity', body }), body };
}

function persistPage(
  workspaceId: string,
  { name, type, body }: ParsedPage,
  request: OwnersRequest,
): WrittenPage | null {
  // Read anew for each page, so an entity that one page's link has created is found by the next
  // page of the same answer.
  const findEntity = entityFinder(workspaceId);
  // The type from the answer counts only for a new entity. An existing one is found by name,
  // whatever type the block gives.
  const entityId = findEntity(name) ?? knowledgeCore.upsertEntity({ workspaceId, type, canonicalName: name });
  const page = writePage(
    { workspaceId, key: entityId, title: name, body, generator: 'wiki-generator:v1' },
    request,
  );
  // A refused page adds no edges either.
  if (!page) return null;
  // Starts with the empty name, so that a link such as `[[ ]]` is skipped. It also keeps a
  // repeated new name from being created twice, since `findEntity` does not see entities added
  // after it was made.
  const seen = new Set(['']);
  let edgesWritten = 0;
  for (const [, text = ''] of body.matchAll(/\[\[([^\]]+)\]\]/g)) {
    const linkName = text.trim();
    if (seen.has(linkName.toLowerCase())) continue;
    seen.add(linkName.toLowerCase());
    // The page is already stored, so a link that fails is logged and the others still get their
    // edges.
    try {
      const toEntityId =
        findEntity(linkName) ??
        knowledgeCore.upsertEntity({ workspaceId, type: 'other', canonicalName: linkName });
      // A page that links to itself gets no edge.
      if (toEntityId === entityId) continue;
      knowledgeCore.writeEdge({ workspaceId, fromEntityId: entityId, toEntityId, relation: 'related' });
      edgesWritten++;
    } catch (err) {
      log.warn({ err, linkName }, 'wiki-generator: linked entity/edge write failed');
    }
  }
  log.debug({ entityId, name, edgesWritten, bodyLength: body.length }, 'wiki-generator: persisted page');
  return { entityId, name, projectionId: page.projectionId };
}

/**
 * Null means that no call may be made. The budget is asked about only once a model is known, so
 * the log can tell the two reasons apart.
 */
function affordableModel(workspaceId: string): string | null {
  const model = resolveModelForTask('knowledge_extraction', { workspaceId });
  if (model && withinBudget(workspaceId)) return model;
  if (model) log.debug({ workspaceId }, 'wiki-generator: over monthly budget, skipping');
  else log.debug({ workspaceId }, 'wiki-generator: no model configured, skipping');
  return null;
}

async function collectText(
  workspaceId: string,
  model: string,
  text: string,
  systemPrompt = WIKI_SYSTEM_PROMPT,
  maxTokens = SOURCE_TOKENS,
): Promise<string> {
  const options = { workspaceId, usageType: 'knowledge_extraction', maxTokens };
  // Trimming turns an answer of nothing but blanks into an empty string, which the caller for
  // single entities takes as no answer.
  return (await callLLMForText(model, systemPrompt, text, options)).trim();
}

/** Writes the readable page of an entity. Null stands for an unknown entity, or a page that is the owner's own. */
export class WikiGenerator {
  /** Pages for all that a model finds in the text, with the entities and edges of their links. Never fails. */
  async generateWikiPagesForSource(
    workspaceId: string,
    text: string,
    sourceKind: SourceKind,
    request: OwnersRequest = {},
  ): Promise<WrittenPage[]> {
    let answer: string;
    try {
      // Inside the try, so that a failure in choosing the model also ends in an empty list.
      const model = affordableModel(workspaceId);
      if (!model) return [];
      // The prompt expects the kind of source in the first line, apart from the text itself.
      answer = await collectText(workspaceId, model, `source_kind: ${sourceKind}\n\n${text}`);
    } catch (err) {
      log.warn({ err, sourceKind }, 'wiki-generator: LLM call failed');
      return [];
    }
    // Each page has its own try: if the second of three fails, the first and third are still
    // returned. A refused page gives null and drops out as well.
    return parsePages(answer).flatMap((page) => {
      try {
        return persistPage(workspaceId, page, request) ?? [];
      } catch (err) {
        log.warn({ err, name: page.name }, 'wiki-generator: page persist failed — continuing');
        return [];
      }
    });
  }

  /** Without a model. */
  generateStaticPage(workspaceId: string, entityId: string, request?: OwnersRequest): WikiPage | null {
    const entity = entityOf(workspaceId, entityId);
    if (!entity) return null;
    const page = {
      title: entity.canonicalName,
      body: staticPage(entity),
      generator: 'wiki-generator:static',
    };
    return writePage({ workspaceId, key: entityId, ...page }, request);
  }

  /** In a model's prose, and as the static page whenever that can't be had. */
  async generateWikiPageForEntity(workspaceId: string, entityId: string): Promise<WikiPage | null> {
    const entity = entityOf(workspaceId, entityId);
    // Asked before the model call to spare its cost. `writePage` asks again, since the owner may
    // edit the page in the meantime.
    if (!entity || isEditedByHand(workspaceId, entityId)) return null;
    const fallBack = () => this.generateStaticPage(workspaceId, entityId);
    const model = affordableModel(workspaceId);
    if (!model) return fallBack();
    // Noted before the call and compared with the facts that stand after it.
    const told = factLines(entity);
    let body: string;
    try {
      body = await collectText(
        workspaceId,
        model,
        perEntityInput(entity),
        PER_ENTITY_WIKI_SYSTEM_PROMPT,
        PER_ENTITY_TOKENS,
      );
    } catch (err) {
      log.warn({ err, entityId }, 'wiki-generator: per-entity LLM call failed — falling back to static');
      return fallBack();
    }
    if (!body) {
      log.warn({ entityId }, 'wiki-generator: per-entity LLM returned empty — falling back to static');
      return fallBack();
    }
    // Something was forgotten or corrected while the model wrote.
    const standing = new Set(factLines(entity));
    // Only a lost line matters. If A and B were told and A, B and C stand now, the prose is kept;
    // if only A stands, it may repeat B, so a static page is built from the current facts. A
    // reworded claim, or one whose papers read differently, counts as lost too. If the entity
    // itself is gone, the fallback answers null.
    if (!entityOf(workspaceId, entityId) || told.some((fact) => !standing.has(fact))) return fallBack();
    const page = { title: entity.canonicalName, body, generator: 'wiki-generator:per-entity:v1' };
    return writePage({ workspaceId, key: entityId, ...page });
  }

  /** For every entity without a fresh page. Answers how many got one. */
  async generateAllEntityPages(workspaceId: string, { enrich }: { enrich: boolean }): Promise<number> {
    let generated = 0;
    for (const { id, type } of activeEntities(workspaceId)) {
      // An entity without a page gives undefined here, not false, and so is due one.
      const isFresh = knowledgeCore.findProjection(workspaceId, 'entity', id)?.stale === false;
      if (type === 'tool' || isFresh || isEditedByHand(workspaceId, id)) continue;
      try {
        // Null is not counted. With `enrich` each entity takes its own model call, one after the
        // other, and gets no static page if that yields nothing.
        if (enrich ? await this.#enrich(workspaceId, id) : this.generateStaticPage(workspaceId, id))
          generated++;
      } catch (err) {
        log.warn({ err, entityId: id }, 'wiki-generator: generateAllEntityPages page failed — continuing');
      }
      // Gives other work a turn between pages. Without a model nothing else in the loop waits, and
      // a large workspace would hold up the process until the end.
      await breathe();
    }
    return generated;
  }

  /** At the owner's own request, which also replaces a page that was edited by hand. */
  async generateOnRequest(workspaceId: string, entityId: string, enrich = false): Promise<WikiPage | null> {
    const request = { askedFor: entityId };
    return enrich
      ? this.#enrich(workspaceId, entityId, request)
      : this.generateStaticPage(workspaceId, entityId, request);
  }

  /**
   * Sends the entity's facts through the source path, so pages and edges of other entities in the
   * answer are stored too. Only the page asked for may replace an edited one.
   */
  async #enrich(workspaceId: string, entityId: string, request?: OwnersRequest): Promise<WikiPage | null> {
    const entity = entityOf(workspaceId, entityId);
    if (!entity) return null;
    const pages = await this.generateWikiPagesForSource(workspaceId, factDigest(entity), 'manual', request);
    // Sought by id, since the page wanted need not come first in the answer.
    const written = pages.find((page) => page.entityId === entityId) ?? pages[0];
    // A `WrittenPage` has no text, so the body is read back as it was stored.
    const stored = written && knowledgeCore.getProjection(written.projectionId);
    return stored ? { projectionId: stored.id, body: stored.body } : null;
  }
}

export const wikiGenerator = new WikiGenerator();
