import { READ_ONLY_MODE_EXTRA_ALLOWED } from './sideEffectClasses.ts';
import { toolRegistry } from './ToolRegistry.ts';

export const DEFAULT_MAX_CHAT_TRACE_PAYLOAD_CHARS = 2000;

/** Whether a task that may change nothing can use the tool. */
export const isReadOnlyModeTool = (name: string): boolean =>
  READ_ONLY_MODE_EXTRA_ALLOWED.has(name) || toolRegistry.getSideEffectClass(name) === 'read';

/** How many characters of the tool's input and output the traces of chats keep. */
export function getMaxTracePayloadCharsForTool(name: string): number {
  const declared = toolRegistry.get(name)?.maxTracePayloadChars;
  return declared && declared > 0 && Number.isFinite(declared)
    ? Math.floor(declared)
    : DEFAULT_MAX_CHAT_TRACE_PAYLOAD_CHARS;
}
