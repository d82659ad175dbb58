import { runWorkbench } from '#main/tools/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { toolDenier } from '../../desk/toolDenier.ts';
import type { Turn, TurnToolCall } from '../../turn/turn.ts';
import type { ReadOn } from '../../turn/tools/smartTruncateToolResult.ts';

/** Whether the work may read back what was kept. A handle to what it can't read would only take the data away. */
export const canReadWith = (turn: Turn, tool: string): boolean =>
  [...turn.tools, ...turn.onCall].some(({ name }) => name === tool) && !toolDenier(turn.task)(tool);

/** Keeps what is too long for one answer: of connections as evidence, while our own tools can go on themselves. */
export const readingOn =
  (turn: Turn, { name, definition, input }: TurnToolCall): ReadOn =>
  (rest, shown) => {
    if (name.startsWith('mcp_')) {
      if (!canReadWith(turn, 'read_evidence')) return undefined;
      const evidenceId = runWorkbench.writeEvidence({ task: turn.task, sourceTool: name, content: rest });
      return evidenceId ? `The rest: read_evidence({"evidenceId":"${evidenceId}","offset":0})` : undefined;
    }
    const { properties } = definition.inputSchema;
    if (shown === undefined || !isRecord(properties) || !('offset' in properties)) return undefined;
    return `The rest: the same call with "offset": ${(Number(input.offset) || 0) + shown}`;
  };
