import { MAX_TEXT_SEGMENT_CHARS } from '../limits.ts';

const MARKUP_TAGS = 'function_calls|tool_calls?|tool_use|invoke';
/** A tool call that the model wrote out as text. It was never made, so the owner must not read it. */
const WRITTEN_CALL = new RegExp(`<((?:\\w+:)?(?:${MARKUP_TAGS}))\\b[^>]*>[\\s\\S]*?</\\1>`, 'g');

export const cleanAnswerText = (text: string): string => text.replace(WRITTEN_CALL, '').trim();

export const cutSegment = (text: string): string =>
  text.length > MAX_TEXT_SEGMENT_CHARS
    ? `${text.slice(0, MAX_TEXT_SEGMENT_CHARS)}... [truncated, ${text.length} chars total]`
    : text;
