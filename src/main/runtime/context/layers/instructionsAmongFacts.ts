import type { AgentTask } from '#main/contracts/agents.ts';
import { isAboutSame } from '#main/knowledge/index.ts';
import { roomPrograms } from '#main/rooms/directory/index.ts';
import { oneLine } from '#shared/oneLine.ts';
import { changedSince, wordingOf, type Wording } from '../../library/playbooks/wordings.ts';
import { excerpt } from '../material/storedText.ts';
import type { PromptDraft } from './PromptDraft.ts';

const MOST_CHANGES = 6;
const CHANGE_CHARS = 160;

interface Said {
  at: string;
  text: string;
  /** The owner's own. */
  words: string;
}

const quote = (at: string, place: string, words: string, quoted = words): Said => ({
  at,
  words,
  text: `${place}: "${excerpt(quoted, CHANGE_CHARS)}"`,
});

/**
 * What the owner has said by writing instructions, to stand among the facts that he has told. A workflow goes on for years
 * as it was set up, while what he has changed in it has a time of its own: the rest of it is no newer for it.
 */
export const instructionsAmongFacts = (draft: PromptDraft): Said[] =>
  draft.material.facts.length > 0
    ? [...ownWorkflow(draft), ...(draft.request.task.roomScope ? rulesOfRoom(draft) : otherWorkflows(draft))]
    : [];

/** What a room is asked is the owner's word of this minute, unless one of its jobs asks it. */
const isStandingWork = ({ type, auditAsTerminal, roomRequestKind, runInputs }: AgentTask): boolean =>
  type === 'playbook-step' &&
  auditAsTerminal === true &&
  (roomRequestKind === undefined ||
    roomRequestKind === 'workflow' ||
    runInputs?.roomResponsibilityId !== undefined);

const changesIn = ({ changes }: Wording, place: string): Said[] =>
  changes.flatMap(({ at, passages }) =>
    passages.map(({ words, takenOut }) =>
      takenOut
        ? quote(at, `No longer in ${place}`, words, takenOut)
        : quote(at, `Changed in ${place}`, words),
    ),
  );

function ownWorkflow({ request: { task }, material: { facts } }: PromptDraft): Said[] {
  const wording = task.playbookId && isStandingWork(task) ? wordingOf(task.playbookId) : undefined;
  if (!wording) return [];
  const { writtenAt: at } = wording;
  // Only between the two can a fact be older than the one and newer than the other.
  const isOtherwise = (change: Said) =>
    facts.some(({ createdAt }) => at < createdAt && createdAt < change.at);
  const isOvertaken = facts.some(({ createdAt }) => createdAt > at);
  const rest = isOvertaken
    ? 'What stands above is newer: where it changes something that the task says, go by it, and tell the owner so.'
    : 'It holds over what follows.';
  return [
    { at, text: `The task below was written. ${rest}`, words: '' },
    ...changesIn(wording, 'the task below').filter(isOtherwise).slice(-MOST_CHANGES),
  ];
}

/** Whether it may change what the owner had told before. */
const touchesOlder =
  ({ facts }: PromptDraft['material']) =>
  ({ at, words }: Said): boolean =>
    facts.some((fact) => fact.createdAt < at && isAboutSame(words, fact));

function otherWorkflows({ request: { task }, material }: PromptDraft): Said[] {
  const oldest = material.facts.at(-1)?.createdAt ?? '';
  return changedSince(task.workspaceId, oldest)
    .filter(({ id }) => id !== task.playbookId)
    .flatMap(({ id, name }) => {
      const wording = wordingOf(id);
      return wording ? changesIn(wording, `the workflow "${oneLine(name)}"`) : [];
    })
    .filter(touchesOlder(material))
    .slice(-MOST_CHANGES);
}

function rulesOfRoom({ request: { task }, material }: PromptDraft): Said[] {
  const { workspaceId, roomScope } = task;
  return roomPrograms
    .standingRules(workspaceId, roomScope?.programId ?? '')
    .map(({ at, text }) => quote(at, 'A rule of this room', text))
    .filter(touchesOlder(material));
}
