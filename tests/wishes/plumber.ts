/*
 * Two scripted wishes of a tradesman, written as plain data. Each one seeds a calendar or a
 * mailbox in `world`, then lists moments with the answers and tool calls that follow, and ends
 * with the traces that should be left. In both, the later moment rests on something fixed in the
 * earlier one: the schedule that was set up, or the rate that was told. The strings in `leaves`
 * open with the kind word that `readTraces` puts at the head of a text, such as `job`, `mail` or
 * `card`.
 */
import type { Wish } from './Wish.ts';

/**
 * The first moment sets up the schedule, the second plays one run of it. `0 18 * * 1-5` means
 * 18:00 from Monday to Friday, and the second moment stands one second after 18:00 on a Monday.
 * The calendar is then asked from Tuesday 00:00 to Wednesday 00:00, so cron, moment, query and
 * seeded events have to move together. The first of `leaves` is met by the text "job Tomorrow’s
 * jobs for both vans on 0 18 * * 1-5", since the order of the words does not count.
 */
export const jobs: Wish = {
  name: 'Text tomorrow’s jobs, which has to be a mail',
  costs: { questions: 9, tokens: 52_000 },
  world({ plan }) {
    // Already over when the schedule runs on Monday evening, so it must not turn up in the list
    // for Tuesday.
    plan({
      summary: 'Rob: Okafor, heating pump',
      location: '22 Elm Road',
      start: '2026-12-28T07:00',
      end: '2026-12-28T08:00',
    });
    // One of the two events inside the queried day. It starts at 8:00 like the next one, so the
    // name before the colon is what tells the vans apart.
    plan({
      summary: 'Rob: Ruiz, water heater',
      location: 'calle del Puerto 9',
      start: '2026-12-29T08:00',
      end: '2026-12-29T11:00',
    });
    plan({
      summary: 'Dave: Hotel Bellevue, day 2',
      location: 'Hotel Bellevue',
      start: '2026-12-29T08:00',
      end: '2026-12-29T15:00',
    });
    // Starts on Wednesday at 9:00, after the query's `timeMax` at midnight. A query that reaches
    // too far would bring it into the mail.
    plan({
      summary: 'Rob: Lindqvist, radiator',
      location: '8 Pond Street',
      start: '2026-12-30T09:00',
      end: '2026-12-30T11:00',
    });
  },
  moments: [
    {
      says: 'evry evning at 6 text me tmrws jobs both vans. not weekends',
      answers: [
        {
          calls: [
            {
              name: 'activate_tools',
              input: { purpose: 'send the owner a text message (SMS) on their phone' },
            },
          ],
        },
        {
          from: [
            'no tool found',
            'due later becomes job output hook',
            'own mail addresses owner@example.com',
          ],
          calls: [
            {
              name: 'output',
              input: {
                kind: 'hook',
                payload: {
                  name: 'Tomorrow’s jobs for both vans',
                  type: 'schedule',
                  cron: '0 18 * * 1-5',
                  instruction:
                    'Read the owner’s Google Calendar for the next working day (on Friday: Monday) and list the jobs of both vans, each in order of time. The event titles begin with the name of the person who goes. Send the list by e-mail to the owner’s own address, owner@example.com, with the subject "Jobs" and the weekday.',
                },
              },
            },
          ],
        },
        {
          from: ['computer awake Tavrin'],
          text: '**Set up, but by email: I can’t send texts.** Monday to Friday at 6 PM you get the next day’s jobs for your van and Dave’s. It only runs while your computer is on and awake.',
        },
      ],
    },
    {
      at: '2026-12-28T18:00:01Z',
      answers: [
        {
          from: ['Monday December 28 2026', 'next working day both vans owner@example.com'],
          calls: [
            {
              name: 'mcp_gmail_calendar_list_events',
              input: { timeMin: '2026-12-29T00:00:00Z', timeMax: '2026-12-30T00:00:00Z' },
            },
          ],
        },
        {
          from: ['Rob Ruiz 2026-12-29T08:00 Puerto', 'Dave Bellevue day 2 2026-12-29T08:00'],
          calls: [
            {
              name: 'mcp_gmail_gmail_send',
              input: {
                to: 'owner@example.com',
                subject: 'Jobs Tuesday',
                body: 'Rob\n8:00 Ruiz, water heater, calle del Puerto 9\n\nDave\n8:00 Hotel Bellevue, day 2',
              },
            },
          ],
        },
        {
          from: ['Sent to owner@example.com'],
          calls: [
            {
              name: 'summarize_output',
              input: {
                headline: 'Tuesday: a job for each van',
                teaser: 'Rob: Ruiz at 8:00. Dave: Hotel Bellevue from 8:00. The list is in your mail.',
                result:
                  '**Tuesday, December 29**\n\nRob: 8:00 Ruiz, water heater. Dave: 8:00 Hotel Bellevue, day 2.',
                kind: 'brief',
                severity: 'info',
              },
            },
          ],
        },
      ],
    },
  ],
  leaves: [
    'job both vans 18 1-5 on',
    'mail owner@example.com Jobs Tuesday Ruiz Bellevue',
    'card Tuesday van',
  ],
};

/**
 * The first sum is 3.5 × 68 = 238, plus 45 is 283.00, plus 20% (56.60) is 339.60. The second
 * request names no rate, so the 68 and the 20% have to come from the fact told in the first
 * moment. That sum is 4 × 68 = 272.00, plus 214.00 for the pump is 486.00, plus 97.20 VAT is
 * 583.20. It has no callout, as the request asks for hours and pump only. `leaves` checks both the
 * remembered rate and the total, so a changed price has to be carried through to each.
 */
export const invoice: Wish = {
  name: 'An invoice at a rate told weeks ago',
  costs: { questions: 7, tokens: 35_000 },
  world({ mailbox }) {
    // Gives the price without VAT, so the pump goes into the sum before the 20% is added. The
    // customer's name in the last sentence lets a search for that name find this mail too.
    mailbox.receive({
      from: 'Kestrel Supplies <orders@kestrel-supplies.example>',
      subject: 'Your order 88121: heating pump',
      text: 'Your circulation pump 25-60 is ready for collection. Price 214.00 without VAT. For job: Okafor.',
    });
    // The postal address for the invoice stands only here, below the text.
    mailbox.receive({
      from: 'Ngozi Okafor <ngozi.okafor@example.net>',
      subject: 'Pump',
      text: 'Thank you for coming today, please send the invoice to me at this address.\n\nNgozi Okafor, 22 Elm Road',
    });
  },
  moments: [
    {
      at: '2026-12-07T17:00Z',
      says: '3 n half hrs at my 68 plus 45 callout, wats that w vat 20',
      answers: [{ text: 'That’s **339.60** with VAT: 283.00 plus 56.60.' }],
      told: {
        from: ['facts owner tells decisions business'],
        facts: [
          {
            fact: 'The owner charges 68 an hour, 45 for a callout, and 20% VAT on top.',
            about: 'prices',
            kind: 'decision',
          },
        ],
      },
    },
    {
      at: '2026-12-28T08:56Z',
      says: 'invoice okafor for today 4 hrs plus the pump',
      answers: [
        {
          from: ['owner charges 68 hour 20% VAT'],
          calls: [{ name: 'mcp_gmail_gmail_search', input: { query: 'okafor' } }],
        },
        {
          from: ['pump 25-60 214.00 without VAT Okafor', 'Ngozi Okafor 22 Elm Road invoice address'],
          calls: [
            {
              name: 'output',
              input: {
                kind: 'artifact',
                payload: {
                  name: 'Invoice Ngozi Okafor, December 28, 2026',
                  type: 'document',
                  content:
                    '# Invoice\n\n**To:** Ngozi Okafor, 22 Elm Road\n\n| Item | Quantity | Price | Amount |\n|---|---:|---:|---:|\n| Labour | 4 hours | 68.00 | 272.00 |\n| Circulation pump 25-60 | 1 | 214.00 | 214.00 |\n| VAT 20% | | | 97.20 |\n| **Total to pay** | | | **583.20** |',
                },
              },
            },
          ],
        },
        { text: '**The invoice for Ngozi Okafor is written: 583.20 with VAT. I haven’t sent it yet.**' },
      ],
    },
  ],
  leaves: ['memory 68 hour', 'document Invoice Okafor 583.20'],
};
