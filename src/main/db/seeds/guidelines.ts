/*
 * Adds the guideline documents that agents work by, from plain texts kept here. `documentOf` turns
 * a text into blocks, one a line, and `addGuideline` stores them as JSON in `knowledge_docs`, with
 * the format tag that belongs to them. A document that is already there is left alone, so a
 * changed text here reaches only databases that do not have the document yet.
 */
import type { Block, BlockDocument } from '#shared/documents/index.ts';
import { WORKSPACE_CHARTER_DOC_ID } from '#shared/seededDocuments.ts';
import type { QueryBuilder } from '../connection/openDatabaseConnection.ts';
import { knowledgeDocs } from '../tables/index.ts';
import { timestamp } from '../timestamp.ts';

/**
 * Each line becomes a block of its own: a sentence wrapped over two lines would turn into two
 * blocks, and a blank line into an empty paragraph.
 */
const WORKSPACE_CHARTER = `# How we work
Every agent in this workspace follows these rules. Change them to suit your business.
# With people outside
- Send, publish, buy or delete nothing without the owner's approval.
- Write the way the owner writes: short, friendly and to the point.
- Promise no price, date or discount that the owner has not given.
# With facts
- Say where a figure or a claim comes from. If you are not sure, say so.
- Ask one clear question when something important is missing, and go on with the rest.
- Never share a password, a key or a customer's data.
# With results
- Start with the result, then what the owner has to decide.
- Keep it short. Details go into a document.`;

const FREIGHT_OPS_GUIDELINE = `# Freight operations
For work on loads, carriers, deliveries and fleet contracts.
- Name the load, the route and the date in every message to a carrier or a customer.
- Check that a carrier's insurance and operating authority are valid before a load is offered.
- Compare rates for the same route, equipment and week, and say which fuel surcharge is in them.
- Report a late pick-up or delivery at once, with the new time and who has been told.
- Keep the bill of lading, the proof of delivery and the invoice together.
- Leave a change of rate, a claim or a detention charge to the owner.`;

/** A document of headings, bullets and paragraphs, one a line. Written by hand to load no editor at start-up. */
function documentOf(id: string, text: string): BlockDocument {
  const blocks = text.split('\n').map((line, index): Block => {
    // '# With facts' gives the mark '#' and the words 'With facts'. A line that does not match,
    // such as '#Facts' without the space, leaves `mark` undefined, and `words` falls back to the
    // whole line, so no text is lost.
    const [, mark, words = line] = /^([#-]) (.*)$/.exec(line) ?? [];
    const type = mark === '#' ? 'heading' : mark === '-' ? 'bulletListItem' : 'paragraph';
    // The index keeps the ids of a document's blocks apart, as in 'freight-operations-default-0'
    // and 'freight-operations-default-1'.
    return {
      id: `${id}-${index}`,
      type,
      props: type === 'heading' ? { level: 2 } : {},
      content: [{ type: 'text', text: words, styles: {} }],
      children: [],
    };
  });
  return { schemaVersion: 1, warnings: [], blocks };
}

type Guideline = Pick<typeof knowledgeDocs.$inferInsert, 'id' | 'title' | 'activationMode' | 'sortOrder'>;

function addGuideline(db: QueryBuilder, workspaceId: string, guideline: Guideline, text: string): void {
  const now = timestamp();
  // On a conflict nothing is written, not even `updatedAt`, so the owner's edits outlast the next
  // start.
  db.insert(knowledgeDocs)
    .values({
      ...guideline,
      workspaceId,
      content: JSON.stringify(documentOf(guideline.id, text)),
      contentFormat: 'blocknote',
      folder: 'Guidelines',
      createdAt: now,
      updatedAt: now,
    })
    .onConflictDoNothing()
    .run();
}

export const seedWorkspaceCharter = (db: QueryBuilder, workspaceId: string): void =>
  addGuideline(
    db,
    workspaceId,
    { id: WORKSPACE_CHARTER_DOC_ID, title: 'Workspace Charter', activationMode: 'always', sortOrder: 0 },
    WORKSPACE_CHARTER,
  );

/**
 * Unlike the charter, which is always active, this one is tagged 'when_relevant'; its sort order
 * of 10 leaves room after the charter's 0.
 */
export const seedFreightOpsGuideline = (db: QueryBuilder, workspaceId: string): void =>
  addGuideline(
    db,
    workspaceId,
    {
      id: 'freight-operations-default',
      title: 'Freight Operations',
      activationMode: 'when_relevant',
      sortOrder: 10,
    },
    FREIGHT_OPS_GUIDELINE,
  );
