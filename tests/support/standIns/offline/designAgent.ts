/*
 * Makes one tool call with a fixed draft, then closes with a sentence that points to the form,
 * whatever the call returned.
 */
import type { OfflineScript } from './offlineScript.ts';

const input = {
  name: 'Odile',
  role: 'Bookkeeper',
  description: 'Keeps track of open invoices and drafts polite reminders.',
  restrictions: ['Never promise a discount'],
};

export const designAgent: OfflineScript = {
  words: 'a bookkeeper',
  brings: 'a drafted agent, as the description of a new one',
  tool: 'draft_agent_config',
  answer: ([result]) =>
    result === undefined
      ? [{ calls: [{ name: 'draft_agent_config', input }] }]
      : ['Here is a first draft. Take it into the form to change and save it.'],
};
