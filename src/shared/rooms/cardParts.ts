import { z } from 'zod';
import { expenseChoiceRefSchema } from '../expenses/expenseCandidate.ts';

/** The records that a room's card embeds. */

export const MAX_QUESTION_CHOICES = 4;

/** `add_to_room`: the workspace has a live connection that the room lacks. `connect`: it has none. */
export const connectStepSchema = z.enum(['add_to_room', 'connect']);
export type ConnectStep = z.infer<typeof connectStepSchema>;

/** Ties a choice to something that the application can act on. */
export const choiceRefSchema = z.union([
  z.object({
    kind: z.literal('connect_integration'),
    integrationId: z.string(),
    name: z.string(),
    step: connectStepSchema,
  }),
  z.object({ kind: z.literal('room_teammate'), agentId: z.string(), name: z.string() }),
  z.object({ kind: z.literal('no_reply') }),
  expenseChoiceRefSchema,
]);
export type ChoiceRef = z.infer<typeof choiceRefSchema>;

export const questionChoiceSchema = z.object({
  value: z.string(),
  label: z.string(),
  ref: choiceRefSchema.optional(),
});
export type QuestionChoice = z.infer<typeof questionChoiceSchema>;

export const cardQuestionSchema = z.object({
  key: z.string().min(1),
  label: z.string(),
  options: z.array(questionChoiceSchema).min(2).max(MAX_QUESTION_CHOICES).optional(),
  /** The value of the best guess, and why it is that. */
  suggested: z.string().optional(),
  why: z.string().optional(),
  /** The answer is free text. */
  open: z.boolean().optional(),
});
export type CardQuestion = z.infer<typeof cardQuestionSchema>;

/** Why the room could not resolve a card. */
export const roomResolutionBlockerSchema = z.object({
  kind: z.enum([
    'unconfirmed_external_write',
    'owner_input',
    'connection',
    'capability',
    'transient_read',
    'implementation',
  ]),
  explanation: z.string(),
  nextAction: z.string(),
  toolName: z.string().optional(),
  retryRequired: z.boolean().optional(),
  /** Absent on the blocker of a card whose proposed actions were all dropped. */
  runId: z.string().optional(),
  sourceRevision: z.string().optional(),
  connectionId: z.string().optional(),
});
export type RoomResolutionBlocker = z.infer<typeof roomResolutionBlockerSchema>;

export const appProblemReasonSchema = z.enum([
  'auth',
  'connection',
  'missing_tool',
  'tool_error',
  'blocked_run',
  'missing_teammate',
  'health_check',
]);
export type AppProblemReason = z.infer<typeof appProblemReasonSchema>;

/** Whether what a card asks of the owner is about the application itself rather than real work. */
export const workCardVerdictSchema = z.discriminatedUnion('aboutTheApp', [
  z.object({ aboutTheApp: z.literal(false) }),
  z.object({
    aboutTheApp: z.literal(true),
    reason: appProblemReasonSchema,
    /** One key names one problem of a room, however often it comes up. */
    problemKey: z.string(),
    subject: z.string(),
    integrationId: z.string().optional(),
  }),
]);
export type WorkCardVerdict = z.infer<typeof workCardVerdictSchema>;
export type AppVerdict = Extract<WorkCardVerdict, { aboutTheApp: true }>;

const toolInputSchema = z.record(z.string(), z.unknown());

/** A follow-up as an agent proposes it, before `screenProposedActions`. */
export const actionProposalSchema = z.object({
  key: z.string().min(1),
  label: z.string().min(1),
  objective: z.string().min(1),
  summary: z.string().default(''),
  primary: z.boolean().default(false),
  fastPath: z.object({ tool: z.string().min(1), input: toolInputSchema }).optional(),
});
export type ActionProposal = z.infer<typeof actionProposalSchema>;

export const proposedActionStatusSchema = z.enum(['available', 'executing', 'executed', 'unconfirmed']);

/** A follow-up as a card keeps it. */
export const proposedActionSchema = actionProposalSchema.extend({
  /** One direct call. Whoever offers it shows the owner `tool` and `input`: the label is a model's text. */
  fastPath: z
    .object({ tool: z.string().min(1), input: toolInputSchema, connectionId: z.string() })
    .optional(),
  status: proposedActionStatusSchema,
  setId: z.string().optional(),
});
export type ProposedAction = z.infer<typeof proposedActionSchema>;
