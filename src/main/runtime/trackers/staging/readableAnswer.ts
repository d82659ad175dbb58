import type { ContentBlock } from '@modelcontextprotocol/sdk/types.js';
import { isRecord } from '#shared/isRecord.ts';

/** What a connection's tool answered, as a model reads it: plain text, with a word in place of what is none. */
export const readableAnswer = (answer: unknown): unknown =>
  Array.isArray(answer) && answer.length > 0 && answer.every(isContentBlock)
    ? answer.map(textOfBlock).join('\n')
    : answer;

/** Data that a tool answers in JSON may be a list of things with a `type` too. */
function isContentBlock(value: unknown): value is ContentBlock {
  if (!isRecord(value)) return false;
  const { type, text, data, uri, resource } = value;
  const content = { text, image: data, audio: data, resource_link: uri }[String(type)];
  return typeof content === 'string' || (type === 'resource' && isRecord(resource));
}

function textOfBlock(block: ContentBlock): string {
  switch (block.type) {
    case 'text':
      return block.text;
    case 'image':
      return '[A picture, which you cannot see]';
    case 'audio':
      return '[A recording, which you cannot hear]';
    case 'resource_link':
      return `${block.name}: ${block.uri}`;
    case 'resource':
      return 'text' in block.resource
        ? block.resource.text
        : `[A file, which you cannot read: ${block.resource.uri}]`;
  }
}
