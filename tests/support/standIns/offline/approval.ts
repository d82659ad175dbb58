/*
 * Plays both sides of an approval: without a result it calls the playbook tool, and with one it
 * reads the decision from the text.
 */
import type { OfflineScript } from './offlineScript.ts';

export const approval: OfflineScript = {
  words: 'approval',
  brings: 'a step that waits for your approval',
  tool: 'run_playbook',
  answer([result]) {
    if (result === undefined) {
      const input = {
        playbookId: 'send-reminders',
        inputs: { customer: 'Tallowgate Bakery', invoice: 1052 },
      };
      return ['The reminder for invoice 1052 is ready to go.', { calls: [{ name: 'run_playbook', input }] }];
    }
    // Any result without these words counts as approved.
    return result.includes('not approved')
      ? ['Understood, I left it. Tell me what to change.']
      : ['You approved it. The playbook was made up for this try, so there was nothing to run.'];
  },
};
