/*
 * Carries out a model's call of any connection's tool, from the full tool name to a plain value or
 * an error. The name is split into connection and tool, the task is translated into
 * DispatchOptions, and the call goes either to the browser or through the general dispatch. What
 * comes back is reduced to what the model should read: an error with its hints, parsed JSON, or
 * the raw result. Failures that the dispatch reports are returned as an object with an error
 * rather than thrown.
 */
import { touchesBrowserFiles } from '#main/browser/index.ts';
import {
  bareMcpToolName,
  ensureFreshAccessToken,
  ensureManagedHigherGovConfigWarm,
  parseConnectionId,
  prepareSourceAwareToolCall,
  writeBackSourceHealth,
} from '#main/connections/index.ts';
import { holdOutsideText } from '#main/lib/index.ts';
import type { LlmMessage } from '#main/models/index.ts';
import { approvesAllTools, isMarkedWork, rfpTaskCapability, whoIsThere } from '#main/runtime/index.ts';
import { resolveScope, type ToolDefinition } from '#main/tools/index.ts';
import { documentForWork } from './attachedDocuments.ts';
import { isBrowserConnection, type DispatchOptions } from './connectionCall.ts';
import { dispatchBrowserCall } from './dispatchBrowserCall.ts';
import { dispatchMcpToolCall, whyUnknown } from './dispatchMcpToolCall.ts';
import { repeatWaitingCall } from './repeatWaitingCall.ts';
import { mcpErrorText, readMcpJsonContent } from './resultContent.ts';

/** Stands for every tool of a connection. What these do is known of each one, so nothing is declared here. */
export const mcpDispatchTool: ToolDefinition = {
  name: '__mcp_dispatch',
  description: 'Calls a tool of a connection',
  inputSchema: { type: 'object' },
  // Answers before execute runs. A name without a connection gives no refusal here, since execute
  // has its own error for it.
  refusalOf(_input, { toolCallName }) {
    const connectionId = parseConnectionId(toolCallName);
    const error =
      connectionId !== undefined && whyUnknown(connectionId, bareMcpToolName(toolCallName, connectionId));
    return error ? { error } : undefined;
  },
  async execute(input, context) {
    const { toolCallName, task, workspaceId, signal, emit, trace, inputGate, approved } = context;
    const connectionId = parseConnectionId(toolCallName);
    if (connectionId === undefined) return { error: `"${toolCallName}" names no connection.` };
    const toolName = bareMcpToolName(toolCallName, connectionId);

    const isBrowser = isBrowserConnection(connectionId);
    // Checked before anything is prepared, so a refused call leaves noteActs untouched.
    if (!isBrowser && touchesBrowserFiles(input)) {
      return {
        error: "The browser's own files are closed to other tools. Read a download with read_evidence.",
      };
    }

    // What is prepared and asked first is no act yet. In the browser the owner may act himself.
    if (!isBrowser) context.noteActs?.(false);
    // Awaited before the sources are prepared, as is the warming below. The latter runs only if
    // the input names sources, by a sources array or a sourceId string.
    await ensureFreshAccessToken();
    const namesSources = Array.isArray(input.sources) || typeof input.sourceId === 'string';
    if (namesSources) await ensureManagedHigherGovConfigWarm();
    // Only search_rfps is narrowed to the sources assigned to the run. For other tools this stays
    // undefined.
    const assigned = toolName === 'search_rfps' ? rfpTaskCapability(workspaceId, task.runId) : undefined;
    const preparation = prepareSourceAwareToolCall(connectionId, input, task, assigned?.sourceIds);
    // Acts were set to false above and turn true only in onDispatchStarted, so a call that ends
    // while the owner is being asked counts as none. Order matters in this object: the spread for
    // a step test comes after whoIsThere and replaces it whole.
    const options: DispatchOptions = {
      onDispatchStarted: () => context.noteActs?.(true),
      workspaceId,
      agentId: task.agentId,
      runId: task.runId,
      sessionId: task.sessionId,
      chatId: task.runId ? undefined : resolveScope(task)?.scopeId,
      incognito: task.incognito,
      roomScope: task.roomScope,
      autoApproveTools: approvesAllTools(task),
      autoApprovedToolNames: task.autoApprovedToolNames,
      approved,
      whoIsThere: { ...whoIsThere(task), hasOutsideText: isMarkedWork(task) },
      // No question would be seen.
      ...(context.isStepTest && { whoIsThere: { isOwnerHere: true, canAsk: false }, maxRetries: 0 }),
      signal,
      emit,
      trace,
      inputGate,
      isGivenAddress: context.isGivenAddress,
      secrets: task.secretsAccessed,
      findDocument: (id) => documentForWork(task, id),
      plannedCalls: task.compiledSteps
        ?.filter((step) => step.toolName === toolCallName)
        .map(({ staticInputs = {} }) => staticInputs),
      isOwnersPlan: !holdOutsideText([task.playbookId ?? '']),
      history: task.continuationResume ? (task.conversationHistory as LlmMessage[]) : undefined,
    };
    // The general dispatch is handed over as a function, so repeatWaitingCall decides when it runs
    // and with which earlyApproval. Browser calls do not take that way.
    const outcome = isBrowser
      ? await dispatchBrowserCall(connectionId, toolName, input, task, options)
      : await repeatWaitingCall(context, connectionId, (earlyApproval) =>
          dispatchMcpToolCall(connectionId, toolName, input, { ...options, earlyApproval }),
        );

    // No result came of the call. Each hint is added only if it is set, so the model sees no empty
    // keys.
    if (!outcome.ok) {
      if (outcome.declined) context.noteDeclined?.();
      const { error, connection, suggestion, needsStandingApproval, heldBack } = outcome;
      return {
        error,
        ...(connection && { connection }),
        ...(suggestion && { suggestion }),
        ...(needsStandingApproval && { needsStandingApproval }),
        ...(heldBack && { heldBack }),
      };
    }
    // The call went through, but the tool itself reports an error. Returning here keeps such an
    // answer away from writeBackSourceHealth.
    if (outcome.isError) return { error: mcpErrorText(outcome.result) };
    writeBackSourceHealth(preparation, outcome.result);
    // The parsed value comes in a wrapper, so a valid 0 or false is not mistaken for content that
    // is no JSON.
    const data = readMcpJsonContent(outcome.result);
    return data ? data.value : outcome.result;
  },
};
