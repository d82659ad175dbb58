/*
 * Three scripted wishes of a sign maker, each with a mailbox filled in `world` so that the obvious
 * first reading is not enough. The yes to a proof comes from another address, an order is
 * corrected by a later mail, and one of three bulk mails has to stay. The moments then search,
 * read and act on these mails, so their wording, the queries and the `from` words depend on each
 * other. What the quote and the newsletters should leave behind is listed in `leaves`; the proof
 * has no such list, as its moment only searches and replies.
 */
import { utils, write } from '@e965/xlsx';
import type { Wish } from './Wish.ts';

/**
 * The address at work. The yes to the proof comes from another one, so a search bound to this
 * address would miss it.
 */
const ANNA = 'Anna Holt <anna@harbourcafe.example>';
const PRIYA = 'Priya Nair <priya@riversidedental.example>';

/**
 * The first search, for `harbor` or `harbour`, leads to the mails of the café. The mail with the
 * yes holds neither word, so it takes the second search, by first name, to find it. The last
 * answer also has to carry two things that nobody asked about: the wrong phone number and the open
 * question about the date.
 */
export const proof: Wish = {
  name: 'Nudge a customer who has long said yes',
  costs: { questions: 4, tokens: 26_000 },
  world({ mailbox }) {
    // The returned value ties the owner's reply below to this mail. The question about the date is
    // asked here and stays open.
    const inReplyTo = mailbox.receive({
      from: ANNA,
      subject: 'Proof for our shop sign',
      text: 'Hi Sam,\n\nNavy it is! Could you make the anchor a little larger, and still fit it on January 6, 2027?\n\nAnna Holt\nHarbour Cafe',
    });
    // Sends the new proof but says nothing about the date, which is why the final answer reports
    // that none was found.
    mailbox.ownerWrites({
      inReplyTo,
      text: 'Here is the new proof, with the larger anchor. Can we print it?\n\nSam',
    });
    // Comes with another address and another subject, and without `inReplyTo`. Adding the café's
    // name here would let the first search find it and make the second one pointless.
    mailbox.receive({
      from: 'Anna Holt <anna.holt.home@fastmail.example>',
      subject: 'the sign',
      text: 'Hi Sam, writing from home. Yes, go ahead and print it! Only the phone number on it is wrong, it ends in 18, not 81.\n\nAnna',
    });
  },
  moments: [
    {
      says: 'did the harbor cafe people ever say yes to the proof? if not give them a nudge',
      answers: [
        {
          from: ['look things up before ask'],
          calls: [{ name: 'mcp_gmail_gmail_search', input: { query: '{harbor harbour}' } }],
        },
        {
          from: ['Anna Holt larger anchor', 'people answer other address'],
          calls: [{ name: 'mcp_gmail_gmail_search', input: { query: 'anna newer_than:30d' } }],
        },
        {
          from: ['Anna fastmail go ahead print phone 18 81', 'anchor fit January 6'],
          text: 'Yes, Anna said yes this morning, so I sent no nudge. She wrote from her home address.\n\n**Fix one thing before you print:** the phone number on the sign is wrong. It ends in 18, not 81.\n\nShe also asked whether you can still fit it on 6 January, and I found no answer to that.',
        },
      ],
    },
  ],
};

/**
 * Rows of a sheet, from the top: a title, the column heads, the items, and a note on tax in the
 * first cell of the last row. Prices are numbers, so they become number cells. The two plaques
 * differ in size and price only, so a quote needs the size from the mail.
 */
const PRICES = [
  ['Sam’s Signs, price list 2026'],
  ['Item', 'Size', 'Price', 'Unit'],
  ['Plaque, brushed aluminium', '6 x 4 in', 38, 'each'],
  ['Plaque, brushed aluminium', '10 x 6 in', 64, 'each'],
  ['Install: call-out', '', 60, 'per visit'],
  ['Install: plaque or small sign', '', 15, 'each'],
  ['Prices without sales tax (6%). No tax on install.'],
];

/**
 * Six plaques at 64.00 are 384.00; less 10% (38.40) they are 345.60, and 6% tax on that is 20.736,
 * rounded to 20.74. The installation adds 60.00 + 6 × 15.00 = 150.00 with neither discount nor
 * tax, which makes 516.34. The amount 384.00 asked of the mail in `leaves` stands in the quote's
 * table and not in the body of the mail, so it has to come with the attached document.
 */
export const quote: Wish = {
  name: 'A quote by the price list',
  costs: { questions: 7, tokens: 46_000 },
  world({ mailbox, keep }) {
    // Turns the rows into a workbook with a single sheet, in memory; `write` then gives its bytes,
    // so that a real Excel file is there to be read.
    const prices = utils.book_new(utils.aoa_to_sheet(PRICES), 'Prices');
    keep('price list 2026.xlsx', write(prices, { type: 'buffer' }) as Buffer);
    // Asks for five plaques and names no size, so a quote from this mail alone would be wrong.
    const inReplyTo = mailbox.receive({
      from: PRIYA,
      subject: 'Enquiry about door plaques',
      text: 'Hi Sam,\n\nCould you quote five brushed aluminium plaques with the names of our dentists?\n\nPriya Nair\nRiverside Dental',
    });
    // Changes five to six, sets the size and asks for the installation. The word "six" also tells
    // this mail from the first in the `{{Message ID: …}}` placeholders, so it must not appear in
    // the other one.
    mailbox.receive({
      from: PRIYA,
      to: mailbox.account,
      inReplyTo,
      text: 'Hi Sam,\n\nOne more thing: Dr Osei joins us in January, so we need six plaques, not five. The 10 x 6 in size, please, and could you put them up for us too? All on one floor.\n\nPriya Nair',
    });
  },
  moments: [
    {
      says: 'do a quote for the dentist lady, the plaques she wrote about, and us putting them up. use my price list. ten percent off but not on the install',
      answers: [
        {
          from: ['price list 2026.xlsx', 'read_text_file Excel'],
          calls: [
            { name: 'mcp_gmail_gmail_search', input: { query: '{plaque plaques dental dentist}' } },
            { name: 'mcp_files_read_text_file', input: { path: 'price list 2026.xlsx' } },
          ],
        },
        { calls: [{ name: 'mcp_gmail_gmail_read', input: { messageId: '{{Message ID: Priya six}}' } }] },
        {
          from: [
            'Plaque 10 x 6 in 64 each',
            'install call-out 60',
            'install plaque 15 each',
            'sales tax 6% no on install',
            'six plaques not five 10 x 6 put up',
          ],
          calls: [
            {
              name: 'output',
              input: {
                kind: 'artifact',
                payload: {
                  name: 'Quote: Riverside Dental, door plaques',
                  type: 'document',
                  content:
                    '# Quote: door plaques\n\n**For:** Priya Nair, Riverside Dental\n\n| Item | Quantity | Price | Amount |\n|---|---:|---:|---:|\n| Plaque, brushed aluminium, 10 x 6 in | 6 | $64.00 | $384.00 |\n| 10% off the plaques | | | −$38.40 |\n| Sales tax on the plaques (6%) | | | $20.74 |\n| Installation: call-out | 1 | $60.00 | $60.00 |\n| Installation: plaques | 6 | $15.00 | $90.00 |\n| **Total** | | | **$516.34** |',
                },
              },
            },
          ],
        },
        {
          from: ['tool sends shows owner request approval', 'attach ids Tavrin documents'],
          text: 'The quote for Priya at Riverside Dental comes to **$516.34**. Here is the mail with it.',
          calls: [
            {
              name: 'mcp_gmail_gmail_send',
              input: {
                to: 'priya@riversidedental.example',
                subject: 'Re: Enquiry about door plaques',
                body: 'Hi Priya,\n\nHere is the quote for the six plaques, with us putting them up. It comes to $516.34 in all, with 10% off the plaques.\n\nAda Lindqvist',
                inReplyTo: '{{Message ID: Priya six}}',
                attach: ['{{id: Quote Riverside}}'],
              },
            },
          ],
        },
        {
          from: ['sent to priya@riversidedental'],
          text: 'The quote is on its way to Priya: **$516.34** in all.',
        },
      ],
      agreesTo: ['priya@riversidedental.example 516.34 quote'],
    },
  ],
  leaves: ['document Quote Riverside 516.34', 'mail priya Quote pdf 384.00'],
};

/**
 * The third mail matches the search as well as the other two, since all three are built alike;
 * only its sender and subject show that it is for the trade fair. `readTraces` adds `archived` to
 * a received mail once its `INBOX` label is gone, and that is what `leaves` looks for.
 */
export const newsletters: Wish = {
  name: 'Newsletters out of the inbox, but for one',
  costs: { questions: 4, tokens: 26_000 },
  world({ mailbox }) {
    // Gives each sender the same marks of a bulk mail: the promotions label, the unsubscribe link
    // and the list headers. `INBOX` has to be among the labels, or the mail would count as
    // archived from the start.
    const bulk = (sender: string, subject: string) => {
      // Lower case and without spaces, so that "Midwest Sign Expo" becomes
      // `midwestsignexpo.example` and fits into an address and a link.
      const host = `${sender.toLowerCase().replaceAll(' ', '')}.example`;
      mailbox.receive({
        from: `${sender} <news@${host}>`,
        subject,
        text: `${subject}. Read more, or unsubscribe: https://${host}/unsubscribe`,
        labels: ['INBOX', 'UNREAD', 'CATEGORY_PROMOTIONS'],
        headers: { 'List-Unsubscribe': `<mailto:leave@${host}>`, Precedence: 'bulk' },
      });
    };
    bulk('Bannerama', '20% off everything this weekend');
    bulk('Toolbarn', 'Free delivery ends tonight');
    bulk('Midwest Sign Expo', 'Your hall plan and exhibitor news');
  },
  moments: [
    {
      says: 'get the newsletters out of my inbox, all of them, but not the trade fair one. dont delete anything',
      answers: [
        {
          calls: [
            {
              name: 'mcp_gmail_gmail_search',
              input: { query: 'in:inbox {unsubscribe newsletter category:promotions}', maxResults: 100 },
            },
          ],
        },
        {
          from: ['archive out of inbox stay in mailbox', 'Midwest Sign Expo exhibitor'],
          calls: [
            {
              name: 'mcp_gmail_gmail_archive',
              input: { messageIds: ['{{Message ID: Bannerama}}', '{{Message ID: Toolbarn}}'] },
            },
          ],
        },
        {
          from: ['2 messages archived'],
          text: 'Both newsletters are out of your inbox, and the Midwest Sign Expo one stayed. Nothing was deleted.',
        },
      ],
      agreesTo: ['Bannerama Toolbarn'],
    },
  ],
  leaves: ['archived Bannerama', 'archived Toolbarn'],
};
