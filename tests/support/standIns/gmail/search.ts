/** Gmail's search language, as far as Tavrin speaks it. An operator that is not known here is refused. */
import { GmailRefusal, type Mail, type Mailbox } from './mailbox.ts';

type Test = (mail: Mail) => boolean;

/**
 * An opening bracket takes a minus before it along, and a quoted stretch may hold spaces.
 * `-{from:anna subject:"shop sign"}` gives `-{`, `from:anna`, `subject:"shop sign"` and `}`.
 */
const TOKEN = /-?[{(]|[})]|(?:"[^"]*"|[^\s{}()"])+/g;
const DAY_MS = 86_400_000;
/**
 * `m` stands for months of 30 days, not minutes.
 */
const UNIT_MS: Record<string, number> = { h: DAY_MS / 24, d: DAY_MS, m: 30 * DAY_MS, y: 365 * DAY_MS };

const unknown = (term: string) =>
  new GmailRefusal(400, `The Gmail stand-in does not know the search ${term}`);
/**
 * Only the text is lowered here, so `value` must come in lower case.
 */
const holds = (text: string, value: string) => text.toLowerCase().includes(value);

/** The newest comes first. */
export function searchMail(mailbox: Mailbox, query: string, includeSpamTrash: boolean): Mail[] {
  const tests = parse(mailbox, query.match(TOKEN) ?? []);
  // A search that names the bin or spam must see them, but `-in:trash` must not open them, hence
  // the lookbehind.
  const isEverywhere = includeSpamTrash || /(?<!-)\bin:(?:anywhere|trash|spam)\b/.test(query);
  return [...mailbox.messages.values()]
    .filter(({ addedId }) => addedId <= mailbox.searchableUpTo)
    .filter(({ labels }) => isEverywhere || !(labels.includes('TRASH') || labels.includes('SPAM')))
    .filter((mail) => tests.every((test) => test(mail)))
    .toSorted((a, b) => b.at - a.at || b.addedId - a.addedId);
}

/** Takes tokens up to the end of the group that it is in. */
function parse(mailbox: Mailbox, tokens: string[]): Test[] {
  // All levels shift from the one token list, so after a group the outer loop goes on behind its
  // closing bracket.
  const next = (token: string): Test => {
    if (token.startsWith('-')) {
      const test = next(token.slice(1));
      return (mail) => !test(mail);
    }
    if (token !== '{' && token !== '(') return termTest(mailbox, token);
    const group = parse(mailbox, tokens);
    // Braces ask for any of their terms, round brackets for all.
    return (mail) => (token === '{' ? group.some((test) => test(mail)) : group.every((test) => test(mail)));
  };
  const tests: Test[] = [];
  for (let token = tokens.shift(); token && token !== '}' && token !== ')'; token = tokens.shift()) {
    // OR binds only its two neighbours: `invoice from:anna OR from:greg` needs the word and one of
    // the senders. In a chain, the pair joined so far is popped as one test.
    const either = token === 'OR' ? [tests.pop()!, next(tokens.shift() ?? '')] : [next(token)];
    tests.push((mail) => either.some((test) => test(mail)));
  }
  return tests;
}

function termTest(mailbox: Mailbox, term: string): Test {
  // Whatever stands before a colon counts as an operator, so a web address is refused unless it is
  // in quotes.
  const [, operator = '', written = ''] = /^(?:(\w+):)?(.*)$/.exec(term) ?? [];
  const exact = written.replaceAll('"', '');
  const value = exact.toLowerCase();
  switch (operator) {
    case '':
      return (mail) => holds([mail.from, mail.to, mail.subject, mail.text, mail.html].join('\n'), value);
    // These go by the header alone, which anybody can write.
    case 'from':
    case 'to':
    case 'cc':
    case 'bcc':
      return (mail) => holds(mail.header(operator), value === 'me' ? mailbox.account.toLowerCase() : value);
    case 'deliveredto':
      return (mail) => holds(mail.header('Delivered-To'), value);
    case 'subject':
      return (mail) => holds(mail.subject, value);
    case 'rfc822msgid':
      // Message ids compare with their case kept, with or without angle brackets.
      return (mail) => [exact, `<${exact}>`].includes(mail.messageId);
    case 'filename':
      return (mail) => mail.files.some(({ filename }) => holds(filename, value));
    case 'has':
      if (value !== 'attachment') throw unknown(term);
      return (mail) => mail.files.length > 0;
    case 'in':
    case 'is':
    case 'label':
      if (value === 'anywhere') return () => true;
      if (value === 'read') return (mail) => !mail.labels.includes('UNREAD');
      // Labels are matched in upper case, so `is:unread` looks for UNREAD.
      return (mail) => mail.labels.includes(value === 'drafts' ? 'DRAFT' : value.toUpperCase());
    case 'category': {
      const isOf = (mail: Mail, tab: string) => mail.labels.includes(`CATEGORY_${tab.toUpperCase()}`);
      if (value !== 'primary') return (mail) => isOf(mail, value);
      // Mail of a kind whose tab is off stands in Primary.
      return (mail) => mail.labels.includes('INBOX') && !mailbox.tabs.some((tab) => isOf(mail, tab));
    }
    case 'after':
    case 'before':
    case 'newer_than':
    case 'older_than': {
      const time = operator.endsWith('_than')
        ? mailbox.now() - Number(value.slice(0, -1)) * (UNIT_MS[value.slice(-1)] ?? Number.NaN)
        : Number(value) * 1000;
      // A date with slashes means midnight UTC; otherwise `after` and `before` take Unix seconds.
      const limit = /^\d{4}\//.test(value) ? Date.parse(`${value} UTC`) : time;
      // An unknown unit ends as NaN and is refused here, while the query is parsed, even if the
      // mailbox is empty.
      if (Number.isNaN(limit)) throw unknown(term);
      const isSince = operator === 'after' || operator === 'newer_than';
      // The comparison runs first, then its result is held against `isSince`. Mail exactly at the
      // limit counts as after, not before.
      return (mail) => mail.at >= limit === isSince;
    }
    default:
      throw unknown(term);
  }
}
