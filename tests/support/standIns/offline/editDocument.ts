/*
 * Proposes one fixed insertion for the open document, then reads from the result of that call
 * whether the owner took it.
 */
import type { OfflineScript } from './offlineScript.ts';
import { field } from './web.ts';

const patch = {
  summary: 'Add a note at the top',
  operations: [
    {
      op: 'insert_blocks',
      blocks: [
        { type: 'heading', props: { level: 2 }, content: 'In short' },
        { type: 'paragraph', content: 'This paragraph was proposed by an agent.' },
      ],
    },
  ],
};

export const editDocument: OfflineScript = {
  words: 'suggest an edit',
  brings: 'a proposal for the open document, to accept or refuse',
  tool: 'edit',
  answer([result]) {
    if (result === undefined) return [{ calls: [{ name: 'edit', input: { target: 'document', patch } }] }];
    // Needs a count above zero. The loose gap lets both "applied":1 and its escaped form inside
    // nested JSON match, while "applied":0 does not.
    if (/applied\W+[1-9]/.test(result)) return ['I added a note at the top.'];
    return [['The document stays as it was.', ...field(result, 'error')].join(' ')];
  },
};
