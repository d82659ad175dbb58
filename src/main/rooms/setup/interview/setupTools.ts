/** The tools with which a room's lead interviews its owner. */
import { z } from 'zod';
import type { AgentTask } from '#main/contracts/agents.ts';
import { refusal, ServiceError } from '#main/lib/index.ts';
import type { ToolDefinition } from '#main/tools/index.ts';
import { countOf } from '#shared/countOf.ts';
import { describeIssues } from '#shared/editResult.ts';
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
const ALSO_LATER = ['setup', 'conversation'];

function setupTurn(
  workspaceId: string,
  { roomScope, roomRequestKind = '' }: AgentTask,
  lanes = ['setup'],
): SetupTurn {
  if (!roomScope) throw refusal('This tool works only inside a room.');
  if (!lanes.includes(roomRequestKind)) throw refusal('This tool is only for setting up the room.');
  const { programId, roomId, requestId } = roomScope;
  const { completedAt, skippedAt } = readRoomSetupInterviewMarks(workspaceId, programId);
  if (roomRequestKind === 'setup' && (completedAt ?? skippedAt)) {
    throw refusal(
      'Setup is finished: post no more setup cards. Tell the owner in two or three sentences what is set up and what happens next.',
    );
  }
  const request = requestId && findRequest(workspaceId, roomId, requestId);
  if (!request) throw refusal('This room turn is no longer available.');
  return { workspaceId, programId, roomId, runId: request.runId };
}

/** Some models send null for what they leave out. */
const withoutNulls = (input: object): unknown =>
  JSON.parse(JSON.stringify(input, (_key, value: unknown) => value ?? undefined));

function setupTool<Input>({
  lanes,
  schema,
  run,
  ...tool
}: Pick<ToolDefinition, 'name' | 'description' | 'inputSchema' | 'mockResponse' | 'endsTurn'> &
  Partial<Pick<ToolDefinition, 'reliability' | 'requiredInputSources'>> & {
    lanes?: string[];
    schema: z.ZodType<Input>;
    run: (
      turn: SetupTurn,
      input: Input,
      task: AgentTask,
    ) => Record<string, unknown> | Promise<Record<string, unknown>>;
  }): ToolDefinition {
  return {
    sideEffects: 'internal_write',
    sideEffectClass: 'write',
    permissionCategory: 'write_artifacts',
    reliability: 'non_idempotent',
    parallelSafe: false,
    riskLevel: 'low',
    complianceLevel: 'complete',
    ...tool,
    async execute(input, { workspaceId, task }) {
      try {
        const turn = setupTurn(workspaceId, task, lanes);
        const parsed = schema.safeParse(withoutNulls(input));
        return parsed.success
          ? await run(turn, parsed.data, task)
          : { error: describeIssues(parsed.error.issues) };
      } catch (error) {
        if (error instanceof ServiceError) return { error: error.message };
        throw error;
      }
    },
  };
}

/** The owner reads the card, whether or not something stands above it. */
const cardSaysIt = (words: string): string => words;

const text = (description: string) => ({ type: 'string', description });
const flag = (description: string) => ({ type: 'boolean', description });
const texts = (description: string, maxItems?: number) => ({
  type: 'array',
  items: { type: 'string' },
  description,
  ...(maxItems && { maxItems }),
});

const askSetupQuestion = setupTool({
  name: 'ask_setup_question',
  description:
    "Room setup only. Ask the owner one question on a card, with 2 to 4 short answers to click, or with none for a question that they answer in their own words (they can always type). Ask only what the Room setup block and the owner's description do not already answer.",
  inputSchema: {
    type: 'object',
    properties: {
      question: text('One short question, max 300 characters.'),
      options: texts('2-4 short answers, max 80 characters each; omit for a free-text question.', 4),
      multiple: flag('True when the owner may pick more than one answer.'),
    },
    required: ['question'],
  },
  requiredInputSources: { question: 'derived' },
  mockResponse: { itemId: 'mock-setup-question', next: END_TURN },
  endsTurn: cardSaysIt,
  schema: setupQuestionSchema,
  run(turn, { question, multiple, ...input }) {
    const posted = listRoomSetupItems(turn.workspaceId, turn.roomId, [turn.runId]);
    if (posted.some(({ kind, state }) => kind === 'question' && state === 'open')) {
      throw refusal(
        "You already asked a question this turn. End your turn now and wait for the owner's answer.",
      );
    }
    const options = [...new Set(input.options)];
    const payload = { question, options, ...(multiple && options.length > 1 && { multiple }) };
    return { itemId: createRoomSetupItem({ ...turn, kind: 'question', payload }).id, next: END_TURN };
  },
});

function accountToConnect({
  workspaceId,
  programId,
}: SetupTurn): Omit<RoomSetupItemOf<'connection'>['payload'], 'reason'> {
  const { sourcePast, sourceLabel: label } = roomSetupInterviewState(workspaceId, programId);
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
  inputSchema: {
    type: 'object',
    properties: { reason: text('One sentence on why the room needs this account.') },
    required: ['reason'],
  },
  requiredInputSources: { reason: 'derived' },
  mockResponse: { itemId: 'mock-setup-connection', label: 'Gmail', next: END_TURN },
  endsTurn: cardSaysIt,
  schema: setupConnectionSchema.pick({ reason: true }),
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
  inputSchema: {
    type: 'object',
    properties: {
      goal: text('What winning looks like for this room, one sentence (max 300 characters).'),
      rules: texts("Standing rules in the owner's own words.", 5),
      checks: {
        type: 'object',
        description: 'Only when the Room setup block says that they can be set.',
        properties: {
          mode: { type: 'string', enum: ['off', 'interval', 'daily'] },
          intervalMinutes: { type: 'number', description: '15, 30, 60 or 240' },
          dailyAt: text('24-hour local time, for example "08:00"'),
        },
        required: ['mode'],
      },
      crewAdd: texts('Ids of existing agents to add to this room, only when clearly useful.', 3),
      firstPass: flag(
        "The room's first piece of work starts when the owner accepts. False only when they want to wait with it.",
      ),
      company: { type: 'object', description: 'RFP room only: see the Room setup block.' },
      dailyScan: flag('RFP room only: turn on the morning scan.'),
    },
  },
  mockResponse: { itemId: 'mock-setup-settings', notes: [], next: END_TURN },
  lanes: ALSO_LATER,
  endsTurn: (words, { output }) =>
    // What was left off the card may have to be asked first.
    isRecord(output) && output.notes instanceof Array && output.notes.length > 0
      ? undefined
      : words || 'Nothing is saved until you choose Looks good.',
  schema: settingsProposalSchema,
  run: (turn, proposal, { roomRequestKind }) => ({
    ...proposeRoomSettings(turn, roomRequestKind === 'setup', proposal),
    next: END_TURN,
  }),
});

const endRoomSetup = setupTool({
  name: 'end_room_setup',
  description:
    'Room setup only. The owner wants to stop setting up. This ends the interview and starts nothing. Acknowledge it in one short sentence, and repeat the note of the answer, if it has one.',
  inputSchema: { type: 'object', properties: {} },
  reliability: 'idempotent_write',
  mockResponse: { ended: true },
  schema: z.object({}),
  run({ workspaceId, programId }) {
    skipRoomSetup(workspaceId, programId);
    const drafted = listDraftedRoomJobs(workspaceId, programId).length;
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
  inputSchema: {
    type: 'object',
    properties: {
      profile: text(
        'What the company sells and to whom, 2-3 sentences (max 600 characters), from the project knowledge.',
      ),
      readKnowledge: flag("Read the project's knowledge documents for facts (default true)."),
    },
  },
  mockResponse: {
    itemId: 'mock-facts-card',
    reading: ['Company overview'],
    readingStarted: true,
    waiting: 0,
    next: END_TURN,
  },
  lanes: ALSO_LATER,
  endsTurn: (words) => words || 'Nothing is saved until you choose Confirm.',
  schema: z.object({
    profile: z.string().trim().max(MAX_SETUP_PROFILE_CHARS).optional(),
    readKnowledge: z.boolean().default(true),
  }),
  async run(turn, input) {
    if (!programOwnsRfpPipeline(turn.programId))
      throw refusal('A company facts card belongs to the RFP room.');
    const { reason, ...card } = await proposeCompanyFacts({ ...turn, ...input });
    const otherwise =
      reason === 'already running'
        ? 'Knowledge is already being read; new facts appear on the card as they are found.'
        : 'No knowledge documents to read.';
    const reading = card.readingStarted
      ? `Reading ${countOf(card.reading.length, 'knowledge document')} for facts; they appear on the card as they are found.`
      : otherwise;
    const next = `The card is shown with ${countOf(card.waiting, 'fact')} waiting. ${reading} Say in one sentence that nothing is saved until they choose Confirm, then end your turn.`;
    return { ...card, next };
  },
});

export const setupTools: readonly ToolDefinition[] = [
  askSetupQuestion,
  requestRoomConnection,
  proposeSettings,
  endRoomSetup,
  proposeFacts,
];
