import { originOf, whenTold } from '#main/knowledge/index.ts';
import type { LoadedContextItem } from '#shared/schemas/agentEvent.ts';
import { LAYER_CAPS, SHORT_PAPER_CHARS } from '../limits.ts';
import { documentText } from '../material/documents.ts';
import type { TurnMemory } from '../material/memories.ts';
import { workRepeating } from '../material/standingWork.ts';
import { excerpt, storedText } from '../material/storedText.ts';
import type { PromptDraft } from './PromptDraft.ts';
import { isDocumentShown, isOf, isShown, knowledgeDocText } from './textLayers.ts';
import { instructionsAmongFacts } from './instructionsAmongFacts.ts';

interface Remembered extends Pick<LoadedContextItem, 'id' | 'reason' | 'score'> {
  kind?: 'agent_memory';
  title: string;
  content: string;
  /** When it was so, since a later memory may say otherwise, and who says it. */
  date?: string | undefined;
  /** A title may be older than a text that was corrected. */
  isUntitled?: true;
}

const TITLE_CHARS = 40;
const FACT_CHARS = 300;

/** Whether a memory that only matches is named, and read on demand. */
export const isLongMemory = ({ why, content }: TurnMemory): boolean =>
  why === 'relevant' && storedText(content).length > SHORT_PAPER_CHARS;

const asRemembered = ({ id, title, content, why, score }: TurnMemory): Remembered => {
  const text = storedText(content);
  return {
    id,
    title: title || excerpt(text, TITLE_CHARS),
    content: text,
    ...(why === 'linked' && { kind: 'agent_memory', reason: 'linked' }),
    ...(why === 'relevant' && { reason: 'semantic' }),
    ...(score !== undefined && { score }),
  };
};

const dayOf = ({ createdAt }: TurnMemory): string => createdAt.slice(0, 10);

/** What the agent's owner has given it to remember. */
export const pinnedMemoryLayer = (draft: PromptDraft): string =>
  list(draft, '# What you remember', [
    ...draft.material.memories
      .filter(({ why }) => why === 'linked')
      .map((memory) => ({ ...asRemembered(memory), date: dayOf(memory) })),
    ...draft.material.pinned.map(({ id, title, content }) => ({
      id,
      title,
      content,
      reason: 'linked' as const,
    })),
  ]);

/** What holds for all work, whatever it is about: nobody searches for a closing day before promising one. */
export function toldFactsLayer(draft: PromptDraft): string {
  const { facts } = draft.material;
  const repeating = workRepeating(draft.request.task, facts);
  const told = facts.map((fact) => {
    const work = repeating.get(fact.id) ?? [];
    const text = excerpt(storedText(fact.content), FACT_CHARS);
    const content = work.length > 0 ? `${text} (Also in the ${namesOf(work)}.)` : text;
    const entry = { ...asRemembered(fact), date: whenTold(fact), isUntitled: true, content } as const;
    return { at: fact.createdAt, entry };
  });
  const written = instructionsAmongFacts(draft).map(({ at, text }) => {
    const entry = { title: '', date: at.slice(0, 10), isUntitled: true, content: text } as const;
    return { at, entry };
  });
  const entries = [...told, ...written].toSorted((a, b) => b.at.localeCompare(a.at));
  const text = list(
    draft,
    '# What the owner has told, newest first. It changes what older papers, calendars and instructions say.',
    entries.map(({ entry }) => entry),
  );
  return text && repeating.size > 0 && draft.isNew(WHEN_CHANGED) ? `${text}\n${WHEN_CHANGED}` : text;
}

const MOST_NAMED = 3;

const namesOf = (work: readonly string[]): string =>
  [
    ...work.slice(0, MOST_NAMED),
    ...(work.length > MOST_NAMED ? [`${work.length - MOST_NAMED} more`] : []),
  ].join(', ');

const WHEN_CHANGED =
  'When the owner changes one of these for good, say what still has it the old way, and offer to change that, too.';

/** Whoever has the papers themselves needs no extract of them. */
const standsInPrompt = (draft: PromptDraft, paperIds: readonly string[] = []): boolean =>
  paperIds.length > 0 &&
  paperIds.every((paperId) =>
    draft.material.contextFiles.some(
      (file) => file.id === paperId && isShown(draft, file, knowledgeDocText, SHORT_PAPER_CHARS),
    ),
  );

/** The papers and documents that stand in the same notes. */
const textsBeside = (draft: PromptDraft): string[] => [
  ...draft.material.contextFiles
    .filter((file) => isOf('chosen')(file) && isShown(draft, file, knowledgeDocText, SHORT_PAPER_CHARS))
    .map(({ id }) => knowledgeDocText(id)),
  ...draft.material.documents.filter((document) => isDocumentShown(draft, document)).map(documentText),
];

/** What earlier work has left about the matter, but for what the papers say in the same words. */
export function foundMemoryLayer(draft: PromptDraft): string {
  const texts = textsBeside(draft);
  const found = [
    ...draft.material.memories
      .filter(
        (memory) => memory.why === 'relevant' && (draft.request.loading === 'full' || !isLongMemory(memory)),
      )
      .map((memory) => ({ ...asRemembered(memory), date: originOf(memory.id, dayOf(memory)) })),
    ...draft.material.graph
      .filter(({ paperIds }) => !standsInPrompt(draft, paperIds))
      .map(({ id, title, content, score, origin }) => ({
        id,
        title,
        content,
        score,
        date: origin,
        reason: 'semantic' as const,
      })),
  ];
  return list(
    draft,
    '# What you remember of this',
    found.filter(({ content }) => !texts.some((text) => text.includes(content))),
  );
}

/** Each is noted with the id to trace it by. */
function list(
  { budget, items, isNew }: PromptDraft,
  heading: string,
  entries: readonly Remembered[],
): string {
  const lines = entries.map(({ title, content, date, isUntitled, kind = 'memory', ...item }) => {
    if (item.id)
      items.push({ kind, ...item, name: title, activation: item.reason === 'semantic' ? 'smart' : 'always' });
    // The title of a claim is made from its statement.
    const isRepeated = isUntitled || content.startsWith(title) || item.id?.startsWith('claim:');
    const lead = [date, !isRepeated && title].filter(Boolean).join(', ');
    return `- ${lead && `${lead}: `}${excerpt(content, content.length)}`;
  });
  const untold = lines.filter(isNew);
  return untold.length > 0 ? budget.fit([heading, ...untold].join('\n'), LAYER_CAPS.memory) : '';
}
