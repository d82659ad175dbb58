import {
  bareMcpToolName,
  ensureFreshAccessToken,
  ensureManagedHigherGovConfigWarm,
  mcpBridge,
  parseConnectionId,
  prepareSourceAwareToolCall,
  writeBackSourceHealth,
} from '#main/connections/index.ts';
import { approvesAllTools } from '#main/runtime/index.ts';
import type { ToolDefinition } from '#main/tools/index.ts';
import { dispatchMcpToolCall } from './dispatchMcpToolCall.ts';
import { mcpErrorText, readMcpJsonContent } from './resultContent.ts';

/** Stands for every tool of a connection. What these do is known of each one, so nothing is declared here. */
export const mcpDispatchTool: ToolDefinition = {
  name: '__mcp_dispatch',
  description: 'Calls a tool of a connection',
  inputSchema: { type: 'object' },
  async execute(input, context) {
    const { toolCallName, task, workspaceId, signal, emit, trace, inputGate, approved } = context;
    const connectionId = parseConnectionId(toolCallName);
    if (connectionId === undefined) return { error: `"${toolCallName}" names no connection.` };
    const toolName = bareMcpToolName(toolCallName, connectionId);

    await ensureFreshAccessToken();
    const namesSources = Array.isArray(input.sources) || typeof input.sourceId === 'string';
    if (namesSources) await ensureManagedHigherGovConfigWarm();
    const preparation = prepareSourceAwareToolCall(connectionId, input, task);
    const outcome = await dispatchMcpToolCall(connectionId, toolName, input, {
      workspaceId,
      agentId: task.agentId,
      runId: task.runId,
      sessionId: task.sessionId,
      roomScope: task.roomScope,
      autoApproveTools: approvesAllTools(task),
      autoApprovedToolNames: task.autoApprovedToolNames,
      approved,
      unattended: task.unattended === true || task.isSubAgent === true,
      isIdempotent: mcpBridge.getMcpToolContract(toolCallName)?.isIdempotent ?? false,
      signal,
      emit,
      trace,
      inputGate,
      secrets: task.secretsAccessed,
    });

    if (!outcome.ok) {
      if (outcome.declined) context.noteDeclined?.();
      const { error, connection, suggestion } = outcome;
      return { error, ...(connection && { connection }), ...(suggestion && { suggestion }) };
    }
    if (outcome.isError) return { error: mcpErrorText(outcome.result) };
    writeBackSourceHealth(preparation, outcome.result);
    const data = readMcpJsonContent(outcome.result);
    return data ? data.value : outcome.result;
  },
};
