import { z } from 'zod';
import { isRecord } from '#shared/isRecord.ts';
import type { ToolDefinition, ToolInput } from '../registry/toolDefinition.ts';
import { outputAgentConfigImpl, outputAgentImpl } from './outputAgent.ts';
import { outputArtifactImpl } from './outputArtifact.ts';
import { outputContextFileImpl } from './outputContextFile.ts';
import { outputCustomToolImpl } from './outputCustomTool.ts';
import { outputGuidelineImpl } from './outputGuideline.ts';
import { outputHookImpl, TRIGGER_EVENTS } from './outputHook.ts';
import type { OutputOperation } from './outputKinds.ts';
import { outputSkillImpl } from './outputSkill.ts';
import { outputTodoImpl } from './outputTodo.ts';

const OUTPUT_DISPATCH = {
  artifact: outputArtifactImpl,
  context_file: outputContextFileImpl,
  guideline: outputGuidelineImpl,
  skill: outputSkillImpl,
  todo: outputTodoImpl,
  hook: outputHookImpl,
  custom_tool: outputCustomToolImpl,
  agent: outputAgentImpl,
  agent_config: outputAgentConfigImpl,
} satisfies Record<string, OutputOperation>;

type OutputKind = keyof typeof OUTPUT_DISPATCH;

export const OUTPUT_KINDS = Object.keys(OUTPUT_DISPATCH) as OutputKind[];

/** The payload's fields that only the owner can give, for playbooks that ask for them when they start. */
export const getOutputKindUserOnlyInputs = (_kind: string): string[] => [];

/** A room works on strangers' texts, which must not become agents, rules or automations. */
const ROOM_SAVES_DOCUMENTS = 'Work of a room can only save documents: use the kind "artifact".';

const CallSchema = z.object({ kind: z.enum(OUTPUT_KINDS), payload: z.record(z.string(), z.unknown()) });

/** The value of a text that is a JSON object; everything else stays as it is. */
function parseObjectText(value: unknown): unknown {
  if (typeof value !== 'string') return value;
  try {
    const parsed: unknown = JSON.parse(value);
    return isRecord(parsed) ? parsed : value;
  } catch {
    return value;
  }
}

/** Models put the payload into a text, or its fields beside the kind. */
function normalizeCall(input: ToolInput): ToolInput {
  const call = 'payload' in input ? { ...input, payload: parseObjectText(input.payload) } : input;
  if (!CallSchema.shape.kind.safeParse(call.kind).success || isRecord(call.payload)) return call;
  const { kind, payload: _stray, ...fields } = call;
  return Object.keys(fields).length > 0 ? { kind, payload: fields } : call;
}

export const outputTool: ToolDefinition = {
  name: 'output',
  description: `Save your work as something lasting in the workspace. Give a kind and a payload:
- artifact: a document. name, type (document, report, note, draft, email_draft, slides, spreadsheet, html), content (markdown), citations (list of {index, metric, tool} for each [cite:N] in the content)
- context_file: background that agents read. title, content (markdown), folder, activationMode
- guideline: a standing rule for agents. name, rule, activationMode ("always" or "when_relevant")
- skill: how to do one kind of work. name, instructions, description, category
- todo: a task. title, description, priority (low, medium, high), dueDate (YYYY-MM-DD), tags, assignedAgentId, playbookId
- hook: work that starts by itself. name, type (schedule, event, manual), instruction, agentId, cron, triggerEvent (${TRIGGER_EVENTS.join(', ')})
- custom_tool: a small computation as a tool. name, description, inputSchema, code
- agent: a bare agent. name, role, description
- agent_config: a fully configured agent. The fields of draft_agent_config
Use only links that come from your sources. When the answer has _repairHint, correct the payload as it says and call again.`,
  inputSchema: {
    type: 'object',
    properties: {
      kind: { type: 'string', enum: OUTPUT_KINDS },
      payload: { type: 'object', description: 'The fields of that kind' },
    },
    required: ['kind', 'payload'],
  },
  sideEffects: 'internal_write',
  sideEffectClass: 'write',
  riskLevel: 'medium',
  permissionCategory: 'write_artifacts',
  userOnlyInputs: [],
  mockResponse: { id: 'mock-output', entityType: 'artifact', name: 'Sample output', synthetic: true },
  async execute(input, context) {
    const call = normalizeCall(input);
    const { data } = CallSchema.safeParse(call);
    if (!data) return { error: 'invalid_output_args', message: describeExpectedCall(call) };
    if (context.task.roomScope && data.kind !== 'artifact') return { error: ROOM_SAVES_DOCUMENTS };
    return OUTPUT_DISPATCH[data.kind](data.payload, context);
  },
};

const describeExpectedCall = (call: ToolInput): string =>
  `output: expected { kind: "<one of: ${OUTPUT_KINDS.join('|')}>", payload: {...} }; got ${JSON.stringify(call).slice(0, 200)}. Recovery: retry using the flat shape output({ kind: "artifact", name, type: "document", content }) with \`content\` as a normal string field — do NOT JSON-stringify the payload. Artifacts use \`name\` (not \`title\`).`;
