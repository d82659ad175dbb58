import { and, eq, inArray, ne } from 'drizzle-orm';
import { artifacts, getDb } from '#main/db/index.ts';
import { claimValues, withValuesWrittenOut } from '#main/lib/index.ts';
import type { Found } from '#main/knowledge/index.ts';
import { slidesText } from '#shared/slides/index.ts';
import { parseSpreadsheetForEditing, spreadsheetToMarkdownTable } from '#shared/spreadsheets/index.ts';
import { MAX_SPREADSHEET_ROWS } from '../limits.ts';
import { choose, scoresOf, type Chosen } from './choose.ts';
import { idsOfType, type PromptRequest } from './PromptRequest.ts';
import { storedText } from './storedText.ts';

export type TurnDocument = Chosen<typeof artifacts.$inferSelect>;

/** The documents that the turn names or matches, the best match first. */
export function chooseDocuments(
  request: PromptRequest,
  relevant: readonly Found[],
  linked: readonly string[],
): TurnDocument[] {
  const mentioned = [...idsOfType(request, 'artifact'), ...linked];
  const scores = scoresOf(relevant);
  const ids = [...mentioned, ...scores.keys()];
  if (ids.length === 0) return [];
  const rows = getDb()
    .select()
    .from(artifacts)
    .where(
      and(
        inArray(artifacts.id, ids),
        eq(artifacts.workspaceId, request.task.workspaceId),
        ne(artifacts.type, 'folder'),
      ),
    )
    .all();
  return choose(rows, { mentioned, relevant: scores })
    .filter((row) => request.mayUse('artifact', row))
    .toSorted((a, b) => (b.score ?? 0) - (a.score ?? 0));
}

/** A document as a prompt shows it, with what the owner has typed and not saved: that is what he sees himself. */
export function documentText({ type, draftContent, content: saved, workspaceId }: TurnDocument): string {
  const content = draftContent ?? saved;
  if (type === 'slides') return slidesText(content);
  if (type !== 'spreadsheet') return storedText(withValuesWrittenOut(content, workspaceId));
  // An agent may have saved a table as plain text.
  const spreadsheet = parseSpreadsheetForEditing(content);
  if (!spreadsheet) return content;
  claimValues(workspaceId).fillCells(spreadsheet);
  return spreadsheetToMarkdownTable(spreadsheet, MAX_SPREADSHEET_ROWS);
}
