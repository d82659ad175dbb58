/** The tools with which a room's lead interviews its owner. */
import { z } from 'zod';
import type { AgentTask } from '#main/contracts/agents.ts';
import { refusal, ServiceError } from '#main/lib/index.ts';
import { defineTool, type DeclaredTool, type ToolDefinition } from '#main/tools/index.ts';
import { countOf } from '#shared/countOf.ts';
import { isRecord } from '#shared/isRecord.ts';
import {
  MAX_SETUP_PROFILE_CHARS,
  programOwnsRfpPipeline,
  setupConnectionSchema,
  setupQuestionSchema,
  type RoomSetupItemOf,
} from '#shared/rooms/index.ts';
import { requireProgram } from '../../definitions/programs.ts';
import { findRequest } from '../../requests/requestRows.ts';
import { readRoomSetupInterviewMarks } from '../firstUse.ts';
import { listDraftedRoomJobs } from './acceptSettings.ts';
import { proposeCompanyFacts } from './companySetup.ts';
import { skipRoomSetup } from './flow.ts';
import { createRoomSetupItem, listRoomSetupItems, type SetupTurn } from './items.ts';
import { proposeRoomSettings, settingsProposalSchema } from './proposeSettings.ts';
import { roomSetupInterviewState, unmetRequirements } from './state.ts';

const END_TURN = 'The card is shown under your reply. End your turn now and wait for the owner.';
/**
 * setupTurn compares this array by identity, so a tool that may post after setup has to pass this
 * very constant. A new array with the same two strings would open the conversation lane but lose
 * the late change that `mayChange` allows.
 */
const ALSO_LATER = ['setup', 'conversation'];

/**
 * Checks that a task may use a setup tool, and finds the run under which its cards are filed. Each
 * tool made by setupTool passes through here before its own `run`. A task without a request kind
 * is refused, because the empty default is in neither list of lanes.
 */
function setupTurn(
  workspaceId: string,
  { roomScope, roomRequestKind = '' }: AgentTask,
  lanes = ['setup'],
): SetupTurn {
  if (!roomScope) throw refusal('This tool works only inside a room.');
  if (!lanes.includes(roomRequestKind)) throw refusal('This tool is only for setting up the room.');
  const { programId, roomId, requestId } = roomScope;
  const request = requestId && findRequest(workspaceId, roomId, requestId);
  const { completedAt, skippedAt } = readRoomSetupInterviewMarks(workspaceId, programId);
  // An owner who writes "no, the other way round" and then accepts the old card still gets the new one.
  const mayChange =
    lanes === ALSO_LATER && !skippedAt && request && completedAt && request.acceptedAt < completedAt;
  // Example: the interview was completed at 10:02. A setup request accepted at 10:00 can still
  // bring a changed settings card; one accepted at 10:03 is refused. A skipped interview allows no
  // such exception. Requests of kind `conversation` do not come under this check.
  if (roomRequestKind === 'setup' && (completedAt ?? skippedAt) && !mayChange) {
    throw refusal(
      'Setup is finished: post no more setup cards. Tell the owner in two or three sentences what is set up and what happens next.',
    );
  }
  // This comes after the finished check, so a missing request in a finished interview gets the
  // message that setup is finished.
  if (!request) throw refusal('This room turn is no longer available.');
  return { workspaceId, programId, roomId, runId: request.runId };
}

/**
 * A tool's own `run` gets the resolved turn in place of the tool context. Without `lanes` the tool
 * works only in setup requests.
 */
interface SetupTool<Input extends z.ZodObject> extends Omit<DeclaredTool<Input>, 'run'> {
  lanes?: string[];
  run(
    turn: SetupTurn,
    input: z.output<Input>,
    task: AgentTask,
  ): Record<string, unknown> | Promise<Record<string, unknown>>;
}

/**
 * Gives the setup tools their common traits. `...tool` is spread after the defaults, so a tool can
 * override one, as end_room_setup does with `reliability`.
 */
const setupTool = <Input extends z.ZodObject>({ lanes, run, ...tool }: SetupTool<Input>): ToolDefinition =>
  defineTool({
    sideEffects: 'internal_write',
    permissionCategory: 'write_artifacts',
    reliability: 'non_idempotent',
    parallelSafe: false,
    riskLevel: 'low',
    complianceLevel: 'complete',
    // A refusal tells the lead how to go on. It is no failure that the owner has to hear of.
    bookkeeping: true,
    ...tool,
    async run(input, { workspaceId, task }) {
      try {
        // The `await` matters: without it a rejected promise from an async `run` would leave the
        // `try` before the catch could turn it into an answer.
        return await run(setupTurn(workspaceId, task, lanes), input, task);
      } catch (error) {
        // The lead gets the message as the tool's result and can act on it. Anything but a
        // ServiceError is passed on as a real failure.
        if (error instanceof ServiceError) return { error: error.message };
        throw error;
      }
    },
  });

/** The owner reads the card, whether or not something stands above it. */
const cardSaysIt = (words: string): string => words;

const { question, options, multiple } = setupQuestionSchema.shape;

const askSetupQuestion = setupTool({
  name: 'ask_setup_question',
  description:
    "Room setup only. Ask the owner one question on a card, with 2 to 4 short answers to click, or with none for a question that they answer in their own words (they can always type). Ask only what the Room setup block and the owner's description do not already answer.",
  input: z.object({
    question: question.describe('One short question.'),
    options: options.describe('2-4 answers; omit for a free-text question.'),
    multiple: multiple.describe('The owner may pick more than one.'),
  }),
  requiredInputSources: { question: 'derived' },
  mockResponse: { itemId: 'mock-setup-question', next: END_TURN },
  endsTurn: cardSaysIt,
  run(turn, { question, multiple, ...input }) {
    // Looks only at cards of this run. An open question from an earlier run does not stop the new
    // one; createRoomSetupItem marks it superseded.
    const posted = listRoomSetupItems(turn.workspaceId, turn.roomId, [turn.runId]);
    if (posted.some(({ kind, state }) => kind === 'question' && state === 'open')) {
      throw refusal(
        "You already asked a question this turn. End your turn now and wait for the owner's answer.",
      );
    }
    // Repeated answers are dropped before counting: "Yes", "Yes" leaves one option, and `multiple`
    // goes with it. With no options given the set is empty, and the payload gets an empty list.
    const options = [...new Set(input.options)];
    const payload = { question, options, ...(multiple && options.length > 1 && { multiple }) };
    return { itemId: createRoomSetupItem({ ...turn, kind: 'question', payload }).id, next: END_TURN };
  },
});

/**
 * Picks the account from the room's own state, so the lead cannot name one. The order decides: the
 * RFP sources come first, then the source adapter of the room's contract, and last the first unmet
 * requirement with an integration. A room with none of these gets a refusal.
 */
function accountToConnect({
  workspaceId,
  programId,
}: SetupTurn): Omit<RoomSetupItemOf<'connection'>['payload'], 'reason'> {
  const { sourcePast, sourceLabel: label } = roomSetupInterviewState(workspaceId, programId);
  // A declined source counts as past, so the owner is not shown a card for it again.
  if (sourcePast || !label)
    throw refusal('This room has no source left to connect. Move on to the next step.');
  if (programOwnsRfpPipeline(programId)) return { integrationId: 'rfp-sources', label, mode: 'rfp_sources' };
  const adapter = requireProgram(workspaceId, programId).workContract?.sourceAdapter;
  if (adapter) return { integrationId: adapter.integrationId, label, mode: 'email' };
  const unmet = unmetRequirements(workspaceId, programId).find(({ integrationId }) => integrationId);
  if (unmet?.integrationId) return { integrationId: unmet.integrationId, label: unmet.label, mode: 'setup' };
  throw refusal('This room has no account to connect from here. Move on to the next step.');
}

const requestRoomConnection = setupTool({
  name: 'request_room_connection',
  description:
    'Room setup only. Show a card on which the owner connects the account this room reads from: the source that the Room setup block lists as open. The room decides which account; you only give the reason in one sentence.',
  input: z.object({
    reason: setupConnectionSchema.shape.reason.describe('One sentence: why the room needs it.'),
  }),
  requiredInputSources: { reason: 'derived' },
  mockResponse: { itemId: 'mock-setup-connection', label: 'Gmail', next: END_TURN },
  endsTurn: cardSaysIt,
  run(turn, { reason }) {
    const payload = { ...accountToConnect(turn), reason };
    return {
      itemId: createRoomSetupItem({ ...turn, kind: 'connection', payload }).id,
      label: payload.label,
      next: END_TURN,
    };
  },
});

const proposeSettings = setupTool({
  name: 'propose_room_settings',
  description:
    'Show one card with settings of this room, which the owner accepts with "Looks good"; nothing is saved before that, so say no more than that beside it. During setup, propose everything together; later, only what is to change. Calling again replaces the open card.',
  input: settingsProposalSchema,
  mockResponse: { itemId: 'mock-setup-settings', notes: [], next: END_TURN },
  lanes: ALSO_LATER,
  // With notes there are no closing words, not even the lead's own. With an empty list the lead's
  // words stand, or the fixed sentence if it wrote none.
  endsTurn: (words, { output }) =>
    // What was left off the card may have to be asked first.
    isRecord(output) && output.notes instanceof Array && output.notes.length > 0
      ? undefined
      : words || 'Nothing is saved until you choose Looks good.',
  // Only a setup request can lead to an initial card; a proposal made in a conversation is a
  // change, even if the first settings were not accepted.
  run: (turn, proposal, { roomRequestKind }) => ({
    ...proposeRoomSettings(turn, roomRequestKind === 'setup', proposal),
    next: END_TURN,
  }),
});

const endRoomSetup = setupTool({
  name: 'end_room_setup',
  description:
    'Room setup only. The owner wants to stop setting up. This ends the interview and starts nothing. Acknowledge it in one short sentence, and repeat the note of the answer, if it has one.',
  input: z.object({}),
  reliability: 'idempotent_write',
  mockResponse: { ended: true },
  run({ workspaceId, programId }) {
    skipRoomSetup(workspaceId, programId);
    const drafted = listDraftedRoomJobs(workspaceId, programId).length;
    // The lead is to repeat `note`, so it is left out when there is no drafted job. With one job
    // it says "it", with more "them".
    return {
      ended: true,
      ...(drafted > 0 && {
        note: `${countOf(drafted, 'drafted job')} will not run until the owner starts ${drafted === 1 ? 'it' : 'them'} under Schedule in the room's details.`,
      }),
    };
  },
});

const proposeFacts = setupTool({
  name: 'propose_company_facts',
  description:
    "RFP room only. Show one card on which the owner confirms company facts and the Profile (what the company sells and to whom). Only this card makes them official, and suggestions appear nowhere else, so never send the owner to Settings to review them. With readKnowledge (the default) the project's knowledge documents are read for facts, which appear on the card as they are found.",
  input: z.object({
    profile: z
      .string()
      .trim()
      .max(MAX_SETUP_PROFILE_CHARS)
      .optional()
      .describe('What the company sells and to whom, 2-3 sentences, from the project knowledge.'),
    readKnowledge: z.boolean().default(true).describe("Read the project's knowledge documents for facts."),
  }),
  mockResponse: {
    itemId: 'mock-facts-card',
    reading: ['Company overview'],
    readingStarted: true,
    waiting: 0,
    next: END_TURN,
  },
  lanes: ALSO_LATER,
  endsTurn: (words) => words || 'Nothing is saved until you choose Confirm.',
  async run(turn, input) {
    if (!programOwnsRfpPipeline(turn.programId))
      throw refusal('A company facts card belongs to the RFP room.');
    // `reason` is taken out so that it does not reach the lead as a field; it only picks the
    // sentence for the case that no reading was started.
    const { reason, ...card } = await proposeCompanyFacts({ ...turn, ...input });
    const otherwise =
      reason === 'already running'
        ? 'Knowledge is already being read; new facts appear on the card as they are found.'
        : 'No knowledge documents to read.';
    const reading = card.readingStarted
      ? `Reading ${countOf(card.reading.length, 'knowledge document')} for facts; they appear on the card as they are found.`
      : otherwise;
    // Takes the place of END_TURN here, because it has to carry the count and the state of the
    // reading.
    const next = `The card is shown with ${countOf(card.waiting, 'fact')} waiting. ${reading} Say in one sentence that nothing is saved until they choose Confirm, then end your turn.`;
    return { ...card, next };
  },
});

/**
 * propose_room_settings and propose_company_facts also work in conversation requests, the other
 * three only in setup requests.
 */
export const setupTools: readonly ToolDefinition[] = [
  askSetupQuestion,
  requestRoomConnection,
  proposeSettings,
  endRoomSetup,
  proposeFacts,
];
