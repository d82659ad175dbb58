import type { AgentTask } from '#main/contracts/agents.ts';
import { isAboutSame } from '#main/knowledge/index.ts';
import { roomPrograms } from '#main/rooms/directory/index.ts';
import { wordingOf } from '../../library/playbooks/wordings.ts';
import { excerpt } from '../material/storedText.ts';
import type { PromptDraft } from './PromptDraft.ts';

const MOST_CHANGES = 6;
const CHANGE_CHARS = 160;

const dayOf = (time: string): string => time.slice(0, 10);

/** What a room is asked is the owner's word of this minute. */
const isStandingWork = ({ type, auditAsTerminal, roomRequestKind = 'workflow' }: AgentTask): boolean =>
  type === 'playbook-step' && auditAsTerminal === true && roomRequestKind === 'workflow';

/**
 * How old instructions are beside what the owner has told: they stand for years as they were set up. What he has changed
 * in them has a day of its own, since the rest of them is no newer for it.
 */
export const wordingLayer = (draft: PromptDraft): string =>
  [...rulesOfRoom(draft), ...wordsOfWorkflow(draft)].filter(draft.isNew).join('\n');

/** The room's rules that are newer than a fact about the same matter. */
function rulesOfRoom({ request: { task }, material: { facts } }: PromptDraft): string[] {
  const { workspaceId, roomScope } = task;
  if (!roomScope || facts.length === 0) return [];
  return roomPrograms
    .standingRules(workspaceId, roomScope.programId)
    .filter(({ at, text }) => facts.some((fact) => fact.createdAt < at && isAboutSame(text, fact)))
    .map(
      ({ at, text }) =>
        `The owner gave this room the rule "${excerpt(text, CHANGE_CHARS)}" on ${dayOf(at)}: it holds over what he had told before.`,
    );
}

function wordsOfWorkflow({ request: { task }, material: { facts } }: PromptDraft): string[] {
  const [newest, oldest] = [facts.at(0), facts.at(-1)];
  if (!newest || !oldest || !task.playbookId || !isStandingWork(task)) return [];
  const wording = wordingOf(task.playbookId);
  if (!wording) return [];
  const changes = wording.changes
    .filter(({ at }) => at > oldest.createdAt)
    .flatMap(({ at, words }) =>
      words.map((said) => `- changed in it on ${dayOf(at)}: "${excerpt(said, CHANGE_CHARS)}"`),
    );
  return [
    `The task below was written on ${dayOf(wording.writtenAt)}.`,
    ...changes.slice(-MOST_CHANGES),
    wording.writtenAt > newest.createdAt
      ? 'It holds over what the owner had told before.'
      : 'Where it differs from what the owner has told since, go by the newer word, and tell him so in your answer.',
  ];
}
