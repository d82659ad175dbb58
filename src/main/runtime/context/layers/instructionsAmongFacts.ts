import type { AgentTask } from '#main/contracts/agents.ts';
import { isAboutSame } from '#main/knowledge/index.ts';
import { roomPrograms } from '#main/rooms/directory/index.ts';
import { wordingOf } from '../../library/playbooks/wordings.ts';
import { excerpt } from '../material/storedText.ts';
import type { PromptDraft } from './PromptDraft.ts';

const MOST_CHANGES = 6;
const CHANGE_CHARS = 160;

interface Said {
  at: string;
  text: string;
}

/**
 * When the instructions at hand were written, to stand among the facts that the owner has told: they go on for years as
 * they were set up. What he has changed in them has a time of its own, since the rest of them is no newer for it.
 */
export const instructionsAmongFacts = (draft: PromptDraft): Said[] =>
  draft.material.facts.length > 0 ? [...wordsOfWorkflow(draft), ...rulesOfRoom(draft)] : [];

/** What a room is asked is the owner's word of this minute. */
const isStandingWork = ({ type, auditAsTerminal, roomRequestKind = 'workflow' }: AgentTask): boolean =>
  type === 'playbook-step' && auditAsTerminal === true && roomRequestKind === 'workflow';

function wordsOfWorkflow({ request: { task }, material: { facts } }: PromptDraft): Said[] {
  const wording = task.playbookId && isStandingWork(task) ? wordingOf(task.playbookId) : undefined;
  if (!wording) return [];
  const { writtenAt: at, changes } = wording;
  const isOvertaken = facts.some(({ createdAt }) => createdAt > at);
  const rest = isOvertaken
    ? 'What stands above this line is newer and holds over it. Where you go by that, tell the owner so in your answer.'
    : 'It holds over what follows.';
  return [
    { at, text: `The task below was written. ${rest}` },
    ...changes
      .flatMap((change) => change.words.map((words) => ({ at: change.at, words })))
      .slice(-MOST_CHANGES)
      .map((change) => ({
        at: change.at,
        text: `Changed in the task below: "${excerpt(change.words, CHANGE_CHARS)}"`,
      })),
  ];
}

/** Those that are newer than a fact about the same matter. */
function rulesOfRoom({ request: { task }, material: { facts } }: PromptDraft): Said[] {
  const { workspaceId, roomScope } = task;
  if (!roomScope) return [];
  return roomPrograms
    .standingRules(workspaceId, roomScope.programId)
    .filter(({ at, text }) => facts.some((fact) => fact.createdAt < at && isAboutSame(text, fact)))
    .map(({ at, text }) => ({ at, text: `A rule of this room: "${excerpt(text, CHANGE_CHARS)}"` }));
}
