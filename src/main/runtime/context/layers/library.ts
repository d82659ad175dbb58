import { listOpenFiles, type OpenFolder } from '#main/connections/index.ts';
import { datasetService, datasetSummary, isOfPaper } from '#main/datasets/index.ts';
import { listPapers, listUnreadFiles, type Paper } from '#main/knowledge/index.ts';
import { bareToolName, connectionIdOfTool } from '#shared/toolNames.ts';
import type { LaidDesk } from '../../desk/layDesk.ts';
import { LAYER_CAPS } from '../limits.ts';
import type { PromptRequest } from '../material/PromptRequest.ts';
import { excerpt } from '../material/storedText.ts';
import type { PromptDraft } from './PromptDraft.ts';

/** Where there are more, their folders are named, and the search finds them. */
const MOST_PAPERS = 80;
const TITLE_CHARS = 80;

/** A room has papers of its own, and work that was set up knows what it reads. */
export const toldLibrary = ({ loading, task: { type, roomScope } }: PromptRequest): boolean =>
  loading === 'lazy' && type === 'chat' && !roomScope;

/** Without their names, each chat would begin by listing them, which costs a question. */
export async function openFoldersOn({ connectionTools }: LaidDesk): Promise<OpenFolder[]> {
  const ids = connectionTools.flatMap(({ tool: { name } }) =>
    bareToolName(name) === LISTS_FOLDER ? (connectionIdOfTool(name) ?? []) : [],
  );
  return (await Promise.all(ids.map(listOpenFiles))).flat();
}

const LISTS_FOLDER = 'list_directory';

/**
 * What a chat can look into, by name: a search goes by the owner's words, and he says "holiday" where the paper says
 * "time off". The same for every message, so that a chat is told once.
 */
export function libraryLayer(draft: PromptDraft): string {
  if (!toldLibrary(draft.request)) return '';
  const blocks = [papers(draft), openFiles(draft), unreadFiles(draft), datasets(draft)].filter(Boolean);
  return blocks.length > 0 ? draft.budget.fit(blocks.join('\n\n'), LAYER_CAPS.principles) : '';
}

function papers({ request: { task, mayUse }, isNew }: PromptDraft): string {
  const all = listPapers(task.workspaceId).filter(({ id }) =>
    mayUse('context_file', { id, why: 'relevant' }),
  );
  const lines = (all.length > MOST_PAPERS ? foldersOf(all) : all.map(paperLine)).filter(isNew);
  return lines.length > 0
    ? [
        `# The owner's papers
Folder, title, day of the last change. Open one with get_entity("context_file", id), a table also with query_dataset(id), and its other sheets with query_dataset("id/sheet"). Look here before you say that something is not known. Where papers disagree, the newer one holds; a draft holds nothing. What was agreed with somebody may have changed since by mail: look there too.`,
        ...lines,
      ].join('\n')
    : '';
}

const paperLine = ({ id, title, folder, changedOn, columns }: Paper): string =>
  `- ${folder}: ${excerpt(title, TITLE_CHARS)}, ${changedOn} [id:${id}]${columns ? ` table: ${columns}` : ''}`;

const foldersOf = (all: readonly Paper[]): string[] =>
  [...Map.groupBy(all, ({ folder }) => folder)].map(
    ([folder, { length }]) => `- ${folder}: ${length} papers, which search_workspace finds`,
  );

function openFiles({ openFolders, isNew }: PromptDraft): string {
  const lines = openFolders
    .map(({ path, names }) => `- ${path}: ${names.map((name) => excerpt(name, TITLE_CHARS)).join(', ')}`)
    .filter(isNew);
  return lines.length > 0 ? ["# Files in the owner's open folder", ...lines].join('\n') : '';
}

/** Named, so that nobody takes them for missing. */
function unreadFiles({ request: { task }, isNew }: PromptDraft): string {
  const lines = listUnreadFiles(task.workspaceId)
    .slice(0, MOST_PAPERS)
    .map((path) => `- ${path}`)
    .filter(isNew);
  return lines.length > 0
    ? [
        '# Files of the owner that nobody can read here\nScans, say, or damaged ones. If the answer may stand in one, name it.',
        ...lines,
      ].join('\n')
    : '';
}

function datasets({ request: { task }, desk, isNew }: PromptDraft): string {
  if (!desk.tools.some(({ name }) => name === 'query_dataset')) return '';
  const { workspaceId, sessionId, runId } = task;
  const lines = datasetService
    .listForContext(workspaceId, { sessionId, runId })
    .filter((dataset) => !isOfPaper(dataset))
    .flatMap((dataset) => {
      const summary = `${datasetSummary(dataset)}\n  Changed: ${dataset.updatedAt}`;
      if (!isNew(summary)) return [];
      // A newer list may look the same from outside, and the old prices stand in the conversation.
      const isKnown = !isNew(`- ${dataset.id}:`);
      return isKnown ? `${summary}. What you read in it before is out of date: ask again.` : summary;
    });
  return lines.length > 0 ? ['# Active Datasets\nAsk them with query_dataset.', ...lines].join('\n') : '';
}
