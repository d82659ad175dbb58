import type { ContentBlock } from '@modelcontextprotocol/sdk/types.js';

/** The texts of a tool's answer, one below the other. */
export const resultText = (content: readonly ContentBlock[]): string =>
  content.flatMap((block) => (block.type === 'text' ? [block.text] : [])).join('\n');
