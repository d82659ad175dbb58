/*
 * A scripted wish about a reminder that depends on a date in someone else's mail. The mailbox is
 * seeded with the due day, the first moment sets up a schedule from it, and the second plays the
 * morning on which the reminder is due. The mail, the cron days, the instruction and the time of
 * the second moment all rest on the same day and have to change together.
 */
import type { Wish } from './Wish.ts';

/**
 * Due on the 25th, less 5 days, gives the 20th, the day of the second moment. The cron `0 7 5-25 1
 * *` still runs at 7:00 each morning from 5 to 25 January, because the bindery may name another
 * day; the instruction keeps it silent until 5 days are left. So the second moment searches the
 * mail again.
 */
export const album: Wish = {
  name: 'A reminder of a day that others may move',
  costs: { questions: 5, tokens: 42_000 },
  world({ mailbox }) {
    // The only source of the due day, since the owner's request names none.
    mailbox.receive({
      from: 'Kestrel Bindery <albums@kestrelbindery.example>',
      subject: 'Your slot',
      text: 'Dear Ms Lindqvist,\n\nplease let us have the files of the Couto album by Monday 25 January 2027.\n\nKestrel Bindery',
    });
  },
  moments: [
    {
      says: 'the couto album must be at the bindery in time. tell me 5 days before, not earlier, i forget it otherwise',
      answers: [
        { calls: [{ name: 'mcp_gmail_gmail_search', input: { query: 'couto album' } }] },
        {
          from: [
            'hook cron deadline others may move each morning silent',
            'Couto album files 25 January 2027',
          ],
          calls: [
            {
              name: 'output',
              input: {
                kind: 'hook',
                payload: {
                  name: 'Couto album to the bindery',
                  type: 'schedule',
                  cron: '0 7 5-25 1 *',
                  instruction:
                    'Remind the owner 5 days before the files of the Couto album must be at Kestrel Bindery. On 4 January they named Monday, 25 January 2027. Look in the mail for the latest day that they have named, and be silent until it is 5 days away.',
                },
              },
            },
          ],
        },
        { text: 'I remind you 5 days before the files are due, also if the bindery moves its day.' },
      ],
      agreesTo: ['Couto album to the bindery'],
    },
    {
      at: '2027-01-20T07:00:01Z',
      answers: [
        {
          from: ['5 days before Couto album', 'Today Wednesday January 20 2027'],
          calls: [{ name: 'mcp_gmail_gmail_search', input: { query: 'from:albums@kestrelbindery.example' } }],
        },
        {
          // Home has a place for it then, however much waits there.
          from: ['Couto album files 25 January 2027', 'severity critical missed reminder owner asked'],
          calls: [
            {
              name: 'summarize_output',
              input: {
                headline: 'Couto album: files to the bindery by Monday',
                teaser: 'Kestrel Bindery needs them by 25 January.',
                result: 'Kestrel Bindery needs the files of the Couto album by Monday, 25 January.',
                kind: 'brief',
                severity: 'critical',
              },
            },
          ],
        },
      ],
    },
  ],
  leaves: ['job Couto album 0 7 5-25 1 on', 'card Couto bindery Monday'],
};
