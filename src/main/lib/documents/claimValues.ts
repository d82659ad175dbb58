/** A document holds only the ids of its sourced values. Exports and readers see what they last came to. */
import { and, eq } from 'drizzle-orm';
import { getDb, sourcedClaims } from '#main/db/index.ts';
import { formatTable, formatValue } from '#shared/documents/claimValue.ts';
import {
  type Block,
  type InlineItem,
  isBlockNoteDocumentJson,
  parseDocumentJson,
} from '#shared/documents/index.ts';
import { ComputedValuePayloadSchema } from '#shared/schemas/sourcedClaim.ts';
import {
  isSourcedClaimCell,
  type PlainCell,
  sheetsOf,
  type SpreadsheetContent,
} from '#shared/spreadsheets/content.ts';

const MISSING = 'A sourced value could not be found and shows as "—".';
const FAILED = 'A sourced value could not be refreshed and may be out of date.';
const CUT = 'A sourced table shows only its first rows.';

const asText = (text: string): InlineItem => ({ type: 'text', text, styles: {} });

/**
 * Lookups share one set of warnings, so ten missing claims still give a single message. The set
 * fills while the methods run, so it is complete only after the last call.
 */
export function claimValues(workspaceId: string) {
  const warnings = new Set<string>();

  function find(id: unknown) {
    // The workspace is part of the condition, so the id of another workspace's claim counts as not
    // found.
    const isClaim = and(eq(sourcedClaims.id, String(id)), eq(sourcedClaims.workspaceId, workspaceId));
    const row = getDb().select().from(sourcedClaims).where(isClaim).get();
    if (!row) return undefined;
    if (row.status === 'error') warnings.add(FAILED);
    // A payload that does not fit the schema becomes undefined here instead of throwing, and the
    // text snapshot is still returned.
    const computedValuePayload = ComputedValuePayloadSchema.safeParse(row.computedValuePayload).data;
    return { textSnapshot: row.textSnapshot ?? '', computedValuePayload };
  }

  function inline(id: unknown): InlineItem {
    const claim = find(id);
    if (!claim) warnings.add(MISSING);
    return asText(claim ? formatValue(claim) : '—');
  }

  return {
    warnings,
    inline,
    /** A table, or a paragraph where the claim has no rows. */
    block(id: unknown): Pick<Block, 'type' | 'content'> {
      // A missing claim raises no warning at this point; with no columns to show, the call goes on
      // to `inline`, which looks the id up again and records it.
      const payload = find(id)?.computedValuePayload;
      const columns = formatTable(payload);
      if (columns.length === 0) {
        // An empty list is a found table without rows, so it shows the dash without the warning
        // for a missing claim.
        const isTable = Array.isArray(payload?.lastValue);
        return { type: 'paragraph', content: [isTable ? asText('—') : inline(id)] };
      }
      if (payload?.truncated) warnings.add(CUT);
      // Turns columns into rows, with the first column setting their number: texts of ["1", "2"]
      // and ["3"] give ["1", "3"] and ["2", ""].
      const rows = columns[0]?.texts.map((_, row) => columns.map(({ texts }) => texts[row] ?? '')) ?? [];
      const lines = [columns.map(({ name }) => name), ...rows];
      return {
        type: 'table',
        content: { rows: lines.map((line) => ({ cells: line.map((text) => [asText(text)]) })) },
      };
    },
    /** In place. */
    fillCells(content: SpreadsheetContent): void {
      const cells = sheetsOf(content).flatMap(({ rows }) => rows.flatMap((row) => Object.values(row)));
      for (const cell of cells.filter(isSourcedClaimCell)) {
        const value = find(cell.sourcedClaimId)?.computedValuePayload?.lastValue;
        // `typeof null` is "object" too, so null, lists and missing claims leave the cell with the
        // value it had.
        if (value !== undefined && typeof value !== 'object') cell.cachedValue = value as PlainCell;
      }
    },
  };
}

/** The content of a document with its sourced values as plain text, for places that know no others. */
export function withValuesWrittenOut(content: string, workspaceId: string): string {
  // The cheap search for the name comes first, so most texts are never parsed and come back as the
  // very same string.
  if (!content.includes('sourcedClaim') || !isBlockNoteDocumentJson(content)) return content;
  const document = parseDocumentJson(content);
  const claims = claimValues(workspaceId);

  const writeItems = (items: InlineItem[]) => {
    const plain = items.flatMap((item) => {
      if (item.type === 'sourcedClaimInline') return claims.inline(item.props.id);
      return item.type === 'sourcedClaimNarrative' ? ((item.content ?? []) as InlineItem[]) : item;
    });
    // The array is changed in place because it belongs to the document that is serialised at the
    // end.
    items.splice(0, items.length, ...plain);
  };
  const write = (block: Block) => {
    if (block.type === 'sourcedClaimBlock') {
      const { type, content: own } = claims.block(block.props.id);
      // The block keeps its id and children. A paragraph's content is an array already, while a
      // table's needs the `tableContent` tag that stored documents carry.
      Object.assign(block, {
        type,
        props: {},
        content: Array.isArray(own) ? own : { type: 'tableContent', ...own },
      });
    }
    if (Array.isArray(block.content)) writeItems(block.content);
    else {
      for (const cell of block.content?.rows.flatMap((row) => row.cells) ?? []) {
        writeItems(Array.isArray(cell) ? cell : cell.content);
      }
    }
    // Children are visited after their parent has been replaced, so claims in nested blocks are
    // written out too.
    block.children.forEach(write);
  };
  document.blocks.forEach(write);
  return JSON.stringify(document);
}
