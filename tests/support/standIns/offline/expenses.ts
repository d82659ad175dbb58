/*
 * Covers expenses from both ends: scripts that show the books or expire their sign-in, sample
 * receipts for a mailbox, and a reader that turns a prompt about a receipt into an entry as JSON.
 * The scripts reach the books through offlineBooks, which is empty until something sets it. The
 * reader takes the receipt, the answers and the lists of vendors and accounts from the prompt
 * alone, and keeps no state.
 */
import type { Mailbox } from '../gmail/mailbox.ts';
import type { ModelRequest } from '../modelStandIns.ts';
import type { startQuickbooksStandIn } from '../quickbooksStandIn.ts';
import type { OfflineScript } from './offlineScript.ts';

/** Set once the books run. */
export const offlineBooks: { standIn?: Awaited<ReturnType<typeof startQuickbooksStandIn>> } = {};

export const booksScripts: readonly OfflineScript[] = [
  {
    words: 'books',
    brings: 'what has been posted to the stood-in QuickBooks',
    tool: 'ask_user',
    answer: () => [`\`\`\`json\n${JSON.stringify(offlineBooks.standIn?.books.Purchase, null, 2)}\n\`\`\``],
  },
  {
    words: 'expire quickbooks',
    brings: 'a QuickBooks sign-in that has run out',
    tool: 'ask_user',
    answer() {
      offlineBooks.standIn?.expireSignIn();
      return ['QuickBooks no longer accepts the sign-in. Reconnect it under Settings > Connections.'];
    },
  },
];

/** One from a vendor that the books lack, naming no account; the same from a card service; one that is complete. */
export function addSampleReceipts(mailbox: Mailbox): void {
  // One day back by the mailbox's own clock, cut to the date in UTC.
  const date = new Date(mailbox.now() - 86_400_000).toISOString().slice(0, 10);
  const film = `Receipt from Kestrel Films. Date: ${date}. Two rolls of window film. Total: $1,104.35`;
  const paper = `Receipt from O'Brien Paper. Date: ${date}. Paid by Mastercard. Total: $19.99`;
  const headers = { 'Auto-Submitted': 'auto-generated' };
  for (const mail of [
    {
      from: 'Kestrel Films <billing@kestrelfilms.example>',
      subject: 'Your receipt for window film',
      text: film,
    },
    { from: 'Cardpost <receipts@cardpost.example>', subject: 'A copy of your receipt', text: film },
    { from: "O'Brien Paper <shop@obrienpaper.example>", subject: 'Your receipt for paper', text: paper },
  ])
    mailbox.receive({ ...mail, headers });
}

/**
 * The receipt is the text between the two rows of angle brackets. What follows, up to the list of
 * payment accounts, is kept as said and holds the owner's answers.
 */
const RECEIPT =
  /^Receipt \(forwarded text[^\n]*\n<<<\n(?<receipt>.*?)\n>>>\n(?<said>.*?)Payment accounts \(id/s;

/** The rows of one list of the prompt, as id and name. */
const rowsUnder = (prompt: string, heading: string) =>
  (new RegExp(`^${heading}.*\\n((?:[^(\\n]* \\| .*\\n?)*)`, 'm').exec(prompt)?.[1] ?? '')
    .split('\n')
    .filter(Boolean)
    .map((row) => row.split(' | '))
    .map(([id = '', name = '']) => ({ id, name }));

/**
 * Reads a receipt by its plain marks: "Receipt from <vendor>", "Total: $12.34", a date as 2026-03-02, and the
 * name of the account that paid. What it lacks is asked. Nothing for other questions.
 */
export function answerAboutExpense({ prompt }: Pick<ModelRequest, 'prompt'>): string | undefined {
  const { receipt, said = '' } = RECEIPT.exec(prompt)?.groups ?? {};
  if (receipt === undefined) return undefined;
  // Without this, an amount or a name in the current entry would count as an answer of the owner.
  const answers = said.replace(/^Current entry: .*$/m, '');
  // A name in the answers beats one in the receipt. Within one text the first matching row of the
  // list wins, in upper or lower case.
  const named = (rows: ReturnType<typeof rowsUnder>) =>
    [answers, receipt].flatMap((text) =>
      rows.filter(({ name }) => text.toLowerCase().includes(name.toLowerCase())),
    )[0];
  const [payers, categories] = [
    rowsUnder(prompt, 'Payment accounts'),
    rowsUnder(prompt, 'Expense categories'),
  ];
  const vendor = named(rowsUnder(prompt, 'Vendors that may match'));
  // The last amount in the answers wins, so a later correction counts, but it needs two decimals.
  // Otherwise the number after "total" in the receipt is taken: "Total: $1,104.35" gives
  // "1,104.35", which becomes 1104.35 below.
  const amount =
    [...answers.matchAll(/(\d[\d,]*\.\d\d)\b/g)].at(-1)?.[1] ??
    /\btotal\b\D*(\d[\d,]*(?:\.\d\d)?)/i.exec(receipt)?.[1];
  const payer = named(payers);
  // What was not found stays null, but the category falls back to the first one listed. Without a
  // payer, up to three accounts are offered to choose from.
  return JSON.stringify({
    vendor: vendor?.name ?? /\breceipt from ([^\n,.(]+)/i.exec(receipt)?.[1] ?? null,
    vendorId: vendor?.id ?? null,
    amount: amount ? Number(amount.replaceAll(',', '')) : null,
    currency: 'USD',
    date: /\d{4}-\d\d-\d\d/.exec(`${answers} ${receipt}`)?.[0] ?? null,
    paymentAccountId: payer?.id ?? null,
    categoryAccountId: (named(categories) ?? categories[0])?.id ?? null,
    paymentType: null,
    questions: [],
    paymentAccountChoices: payer ? [] : payers.slice(0, 3).map(({ id }) => id),
    categoryChoices: [],
    note: 'A stand-in read this receipt on this computer.',
  });
}
