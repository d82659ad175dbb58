import { expect, test } from 'vitest';
import { buildApprovalPresentation } from '#shared/approval/index.ts';
import { useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { knownOfCall } from './knownOfCall.ts';

useTestDatabase();
const gmail = useGmail();

test('before many emails are archived the owner sees whose they are, the odd one out first', async () => {
  const from = (sender: string) => gmail.mailbox.receive({ from: sender, subject: 'Hello' }).id;
  // With the customer's email these make 15, above the limit of 10 up to which emails are named
  // one by one.
  const offers = Array.from({ length: 14 }, () => from('Toolbarn <news@toolbarn.example>'));
  const customer = from('Anna Berg <anna@berg.example>');
  const told = async (messageIds: string[]) => {
    const call = { toolName: 'mcp_gmail_gmail_archive', args: { messageIds } };
    const known = await knownOfCall('default', call.toolName, call.args);
    return buildApprovalPresentation({ ...call, ...known }).facts;
  };
  // Senders are sorted by their number of emails, fewest first. All 15 were read, so no line
  // counts a rest.
  expect(await told([...offers, customer])).toEqual([
    {
      label: 'Emails',
      text: '1 from Anna Berg <anna@berg.example>\n14 from Toolbarn <news@toolbarn.example>',
    },
  ]);
  expect(await told([customer])).toEqual([
    { label: 'Emails', text: '“Hello” from Anna Berg <anna@berg.example>' },
  ]);
});
