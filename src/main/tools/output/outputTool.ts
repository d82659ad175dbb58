import { z } from 'zod';
import { isRecord } from '#shared/isRecord.ts';
import { defineTool } from '../registry/defineTool.ts';
import type { ToolExecutionContext, ToolInput } from '../registry/toolDefinition.ts';
import { outputAgentConfigImpl, outputAgentImpl, refuseAgent, refuseAgentConfig } from './outputAgent.ts';
import { outputArtifactImpl, refuseArtifact } from './outputArtifact.ts';
import { outputContextFileImpl, refuseContextFile } from './outputContextFile.ts';
import { outputCustomToolImpl, refuseCustomTool } from './outputCustomTool.ts';
import { outputGuidelineImpl, refuseGuideline } from './outputGuideline.ts';
import { outputHookImpl, refuseHook } from './outputHook.ts';
import type { OutputOperation } from './outputKinds.ts';
import { outputSkillImpl, refuseSkill } from './outputSkill.ts';
import { outputTodoImpl, refuseTodo } from './outputTodo.ts';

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

/** What is answered instead of making one; undefined when it would be made. */
const REFUSALS = {
  artifact: refuseArtifact,
  todo: refuseTodo,
  context_file: refuseContextFile,
  guideline: refuseGuideline,
  skill: refuseSkill,
  hook: refuseHook,
  custom_tool: refuseCustomTool,
  agent: refuseAgent,
  agent_config: refuseAgentConfig,
} satisfies Record<keyof typeof OUTPUT_DISPATCH, OutputOperation>;

type OutputKind = keyof typeof OUTPUT_DISPATCH;

export const OUTPUT_KINDS = Object.keys(OUTPUT_DISPATCH) as OutputKind[];

/** The payload's fields that only the owner can give, for playbooks that ask for them when they start. */
export const getOutputKindUserOnlyInputs = (_kind: string): string[] => [];

/** A room works on strangers' texts, which must not become agents, rules or automations. */
const ROOM_SAVES_DOCUMENTS = 'Work of a room can only save documents: use the kind "artifact".';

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
const CallSchema = z.looseObject({
  kind: z.enum(OUTPUT_KINDS),
  payload: z.preprocess((value) => parseObjectText(value) ?? null, z.unknown()).meta({ type: 'object' }),
});

/** What a rehearsal calls the thing that it did not make. */
export const mockOutputId = (kind: string): string => `mock-${kind}`;

export const outputTool = defineTool({
  name: 'output',
  description: `Save something lasting in the workspace. The fields of the payload, by kind:
- artifact (a document): name, type (document, report, note, draft, email_draft, slides, spreadsheet, html), content (markdown; of a spreadsheet tables, in whose formulas the headers are row 1; of slides a heading and a few bullets each, no tables, with --- between them, <!-- notes: what to say --> and, for two ### parts side by side, <!-- _class: two-col -->), citations ({index, metric, tool} for each [cite:N])
- context_file (background for agents): title, content (markdown), folder, activationMode
- guideline (a standing rule): name, rule, activationMode ("always" or "when_relevant")
- skill (how to do one kind of work): name, instructions, description, category
- todo: title, description, priority (low, medium, high), dueDate (YYYY-MM-DD), tags, assignedAgentId, playbookId
- hook (work that starts by itself): name, type (schedule, event, manual), instruction, agentId, cron (for work that is done once its time, such as 2031-03-14T15:00; before a deadline that others may move, each morning, silent until it is due), triggerEvent (such as run.completed; none for new mail), savesDocument (true if it makes documents, or each result belongs under Documents; without it, it can save none, and a result is only read on Home)
- custom_tool (a small computation): name, description, inputSchema, code
- agent: name, role, description
- agent_config: as agent, with tools, permissions, restrictions, memory (lists), writingStyle, preferredModel
Use only links that come from your sources.`,
  input: CallSchema,
  sideEffects: 'internal_write',
  riskLevel: 'medium',
  permissionCategory: 'write_artifacts',
  userOnlyInputs: [],
  mockResponse: { id: 'mock-output', entityType: 'artifact', name: 'Sample output', synthetic: true },
  run(call, context) {
    const { payload, refusal } = readCall(call, context);
    return refusal ?? OUTPUT_DISPATCH[call.kind](payload, context);
  },
  refusalOf(call, context) {
    const { payload, refusal } = readCall(call, context);
    return refusal ?? REFUSALS[call.kind](payload, context);
  },
  rehearse(call, context) {
    const { kind } = call;
    const { payload, refusal } = readCall(call, context);
    const answer = refusal ?? REFUSALS[kind](payload, context);
    if (answer) return { output: answer, acts: false };
    return {
      output: { id: mockOutputId(kind), entityType: kind, name: payload.name, synthetic: true },
      acts: true,
    };
  },
  refuse: (_, input) => invalidCall(input),
});

function readCall({ kind, payload, ...fields }: z.output<typeof CallSchema>, { task }: ToolExecutionContext) {
  // A workflow's briefing names what its to-do is about beside the kind. Guards read no other field there.
  const given = isRecord(payload) ? { ...(fields.about ? { about: fields.about } : {}), ...payload } : fields;
  const isEmpty = given === fields && Object.keys(fields).length === 0;
  if (isEmpty) return { payload: given, refusal: invalidCall({ kind, payload }) };
  const isRefused = task.roomScope && kind !== 'artifact';
  return { payload: called(given), ...(isRefused && { refusal: { error: ROOM_SAVES_DOCUMENTS } }) };
}

/** Some kinds have a name and some a title. Models mix them up, and would write a whole document again for it. */
const called = (payload: ToolInput): ToolInput => ({
  ...payload,
  name: payload.name ?? payload.title,
  title: payload.title ?? payload.name,
});

const invalidCall = (call: ToolInput) => ({
  error: 'invalid_output_args',
  message: `output: expected { kind: "<one of: ${OUTPUT_KINDS.join('|')}>", payload: {...} }; got ${JSON.stringify(call).slice(0, 200)}. Recovery: retry using the flat shape output({ kind: "artifact", name, type: "document", content }) with \`content\` as a normal string field — do NOT JSON-stringify the payload. Artifacts use \`name\` (not \`title\`).`,
});
