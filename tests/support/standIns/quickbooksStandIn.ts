/*
 * Serves an imitation of an accounting API over HTTP, with sign-in, queries, writes and reports,
 * from rows held in memory. Requests to the token addresses are handled first; any other may meet
 * a queued trouble before it reaches `serve`, which checks the access token and the company and
 * then passes it to `save`, `select` or a report. Books, company and tokens are the very objects
 * handed to the test, so a change on either side shows on the other at once. Queued troubles must
 * be set before the request they are meant for.
 */
import { startApi, type ApiAnswer, type ApiRequest } from '#main/mcp-servers/common/serverProgram.fixture.ts';
import { localDate } from '#shared/localDate.ts';
import { agedReceivables } from './openInvoices.ts';

type Row = Record<string, unknown>;
type Entity = 'Account' | 'Vendor' | 'Purchase' | 'Invoice' | 'Attachable';

/**
 * An ApiAnswer is given in place of serving the request. The two words serve it first and then
 * lose the answer, so a row may be stored although the caller hears nothing.
 */
type Trouble = ApiAnswer | 'saveThenDrop' | 'saveThenHang';

const REALM = '4620816365';
/**
 * A backslash takes the next character with it, so 'O\'Brien Paper' is read as one value and does
 * not end at the inner quote.
 */
const VALUE = String.raw`'(?:[^'\\]|\\.)*'`;
/**
 * Has exactly three capturing groups, field, operator and values, which `select` unpacks by
 * position. Any further group must be non-capturing, as in VALUE.
 */
const CONDITION = String.raw`(\w+) (=|<=|>=|<|>|LIKE|IN) (${VALUE}|\(${VALUE}(?:, ?${VALUE})*\))`;
const QUERY = new RegExp(
  String.raw`^select \* from (?<entity>\w+)(?: where (?<where>${CONDITION}(?: and ${CONDITION})*))?(?: startposition (?<start>\d+))?(?: maxresults (?<most>\d+))?$`,
  'i',
);
/**
 * Paths that can be written to. Accounts and invoices are missing, so a test changes those through
 * `books`.
 */
const WRITTEN: Record<string, Entity> = { purchase: 'Purchase', vendor: 'Vendor', attachable: 'Attachable' };

export const FIRST_SIGN_IN = {
  QUICKBOOKS_ACCESS_TOKEN: 'access-0',
  QUICKBOOKS_REFRESH_TOKEN: 'refresh-0',
  QUICKBOOKS_REALM_ID: REALM,
  QUICKBOOKS_CLIENT_ID: 'client',
  QUICKBOOKS_CLIENT_SECRET: 'secret',
};

export const quickbooksFault = (code: number, Message: string, Detail: string, status = 400): ApiAnswer => ({
  status,
  body: { Fault: { type: 'ValidationFault', Error: [{ code: String(code), Message, Detail }] } },
});

const CurrencyRef = { value: 'USD', name: 'United States Dollar' };

/** One company's books, with Intuit's token service beside them. */
export async function startQuickbooksStandIn() {
  const books: Record<Entity, Row[]> = {
    Account: [
      { Id: '35', Name: 'Checking', AccountType: 'Bank', Classification: 'Asset', CurrencyRef },
      { Id: '41', Name: 'Mastercard', AccountType: 'Credit Card', Classification: 'Liability', CurrencyRef },
      { Id: '15', Name: 'Office Supplies', AccountType: 'Expense', Classification: 'Expense' },
    ],
    Vendor: [{ Id: '7', DisplayName: "O'Brien Paper" }],
    Purchase: [],
    Invoice: [{ Id: '9', DocNumber: '1001', Balance: 450, TxnDate: '2026-01-05', DueDate: '2026-02-04' }],
    Attachable: [],
  };
  const company = { realmId: REALM, name: 'Birch Roofing' };
  const tokens = { access: 'access-0', refresh: 'refresh-0', renewals: 0 };
  // Answers to saved rows by their requestid, so that a repeated request gets the first answer and
  // no second row.
  const answered = new Map<string, ApiAnswer>();
  const troubles: Trouble[] = [];
  const purchaseTroubles: { trouble: Trouble; strike: () => void }[] = [];
  /** Each with the address that it was sent to. */
  const codes = new Map<string, string>();
  let lastId = 100;

  // Replaces the refresh token as well, so renewing with the old one fails too and a new code from
  // `authorize` is needed.
  const expireSignIn = () => void Object.assign(tokens, { access: 'expired', refresh: 'expired' });

  /** An owner who agrees at once. */
  function authorize({ query: { redirect_uri: back = '', state = '' } }: ApiRequest): ApiAnswer {
    const code = crypto.randomUUID();
    codes.set(code, back);
    return {
      status: 302,
      headers: { Location: `${back}?${new URLSearchParams({ code, state, realmId: company.realmId })}` },
    };
  }

  function revoke({ body, headers }: ApiRequest): ApiAnswer {
    if (headers.authorization !== `Basic ${btoa('client:secret')}`) return { status: 401 };
    if (headers['content-type'] !== 'application/json' || (JSON.parse(body) as Row).token !== tokens.refresh)
      return { status: 400 };
    expireSignIn();
    return {};
  }

  function renew({ body, headers }: ApiRequest): ApiAnswer {
    if (headers.authorization !== `Basic ${btoa('client:secret')}`)
      return { status: 401, body: { error: 'invalid_client' } };
    const { code = '', redirect_uri, refresh_token } = Object.fromEntries(new URLSearchParams(body));
    // A code must have been issued and must come with the same redirect address as before. Without
    // a code, the current refresh token is required.
    const isGranted = code
      ? codes.has(code) && codes.get(code) === redirect_uri
      : refresh_token === tokens.refresh;
    // Deleted even when the grant is refused, so a code gets a single try.
    codes.delete(code);
    if (!isGranted) return { status: 400, body: { error: 'invalid_grant' } };
    // Both tokens change together: the first renewal gives access-1 and refresh-1, and refresh-0
    // is no longer accepted.
    const turn = ++tokens.renewals;
    Object.assign(tokens, { access: `access-${turn}`, refresh: `refresh-${turn}` });
    return { body: { access_token: tokens.access, refresh_token: tokens.refresh, expires_in: 3600 } };
  }

  function select(text: string): ApiAnswer {
    // Text that does not fit QUERY leaves `entity` empty, which is no key of `books` and so ends
    // in the parsing fault below.
    const { entity = '', where = '', start = 1, most = 100 } = QUERY.exec(text)?.groups ?? {};
    if (!(entity in books) || Number(most) > 1000) return quickbooksFault(4000, 'Error parsing query', text);
    const conditions = [...where.matchAll(new RegExp(CONDITION, 'gi'))];
    // Positions count from 1: startposition 101 with maxresults 100 becomes slice(100, 200).
    // Conditions are joined by "and", so a query without any keeps all rows.
    const rows = books[entity as Entity]
      .filter((row) =>
        conditions.every(([, field = '', operator = '', values = '']) => holds(row[field], operator, values)),
      )
      .slice(Number(start) - 1, Number(start) - 1 + Number(most));
    return { body: { QueryResponse: rows.length > 0 ? { [entity]: rows } : {} } };
  }

  function refusal(entity: Entity, row: Row): ApiAnswer | undefined {
    if (entity === 'Vendor' && books.Vendor.some(({ DisplayName }) => DisplayName === row.DisplayName)) {
      return quickbooksFault(6240, 'Duplicate Name Exists Error', 'The name supplied already exists.');
    }
    if (typeof row.DocNumber === 'string' && row.DocNumber.length > 21) {
      return quickbooksFault(2050, 'String length is either shorter or longer than supported', 'Max:21');
    }
    // Searching the serialized row finds references at any depth, such as those inside purchase
    // lines. It relies on `value` being the first key of AccountRef.
    const accounts = [...JSON.stringify(row).matchAll(/"AccountRef":\{"value":"([^"]*)"/g)].map(
      ([, id]) => id,
    );
    const unknown = accounts.find((id) => !books.Account.some(({ Id }) => Id === id));
    return unknown === undefined
      ? undefined
      : quickbooksFault(2500, 'Invalid Reference Id', `Accounts element id ${unknown} not found`);
  }

  function save(entity: Entity, { body, query: { requestid = '' } }: ApiRequest): ApiAnswer {
    if (requestid.length > 50) return quickbooksFault(2130, 'Invalid RequestID', requestid);
    // Id and SyncToken come after the spread, so they win over any the caller sent. The counter
    // rises even for a refused or repeated request, which leaves gaps; the first row tried gets
    // '101'.
    const row = { ...(JSON.parse(body) as Row), Id: String(++lastId), SyncToken: '0' };
    // A known requestid is looked up before the checks; otherwise repeating a saved vendor would
    // be refused as a duplicate of itself. Refusals are not remembered, so a corrected row may
    // reuse its requestid.
    const earlier = answered.get(requestid) ?? refusal(entity, row);
    if (earlier) return earlier;
    books[entity].push(row);
    const answer = { body: { [entity]: row } };
    if (requestid) answered.set(requestid, answer);
    return answer;
  }

  function serve(request: ApiRequest): ApiAnswer | undefined {
    const [, realm, path = ''] = /^\/v3\/company\/(\w+)\/(.*)/.exec(request.path) ?? [];
    // Checked before the company, so a stale token gives 401 even for the wrong realm.
    if (request.headers.authorization !== `Bearer ${tokens.access}`) {
      return { status: 401, body: { fault: { error: [{ message: 'AuthenticationFailed', code: '3200' }] } } };
    }
    if (realm !== company.realmId) return quickbooksFault(3100, 'ApplicationAuthorizationFailed', '', 403);
    const written = WRITTEN[path];
    if (written) return save(written, request);
    if (path === 'query') return select(request.query.query ?? '');
    if (path === `companyinfo/${realm}`)
      return { body: { CompanyInfo: { CompanyName: company.name, LegalName: `${company.name} LLC` } } };
    if (!path.startsWith('reports/')) return undefined;
    const { start_date: StartPeriod, end_date: EndPeriod, report_date: onDay } = request.query;
    if (path === 'reports/AgedReceivables') {
      return { body: agedReceivables(books.Invoice, onDay ?? localDate(new Date())) };
    }
    return {
      body: { Header: { ReportName: path.replace('reports/', ''), StartPeriod, EndPeriod }, Rows: {} },
    };
  }

  const api = await startApi((request) => {
    if (request.path === '/tokens') return renew(request);
    if (request.path === '/authorize') return authorize(request);
    if (request.path === '/revoke') return revoke(request);
    // A purchase takes from its own queue first and then leaves the general one untouched. Token
    // requests have returned by now and use up no trouble.
    const aimed = request.path.endsWith('/purchase') ? purchaseTroubles.shift() : undefined;
    // Resolves the test's promise on arrival. The code waiting on it runs after this handler's
    // synchronous work, so by then a 'saveThenHang' purchase has been through `serve`.
    aimed?.strike();
    const trouble = aimed?.trouble ?? troubles.shift();
    if (typeof trouble !== 'string') return trouble ?? serve(request);
    serve(request);
    return { connection: trouble === 'saveThenDrop' ? 'drop' : 'hang' };
  });
  return {
    ...api,
    books,
    /** Whose books they are; a test may make them another's. */
    company,
    tokens,
    expireSignIn,
    env: { QUICKBOOKS_API_URL: api.url, QUICKBOOKS_RENEWAL_URL: `${api.url}/tokens` },
    /** What a server that has just been signed in starts with. */
    signedIn: () => ({
      ...FIRST_SIGN_IN,
      QUICKBOOKS_REALM_ID: company.realmId,
      QUICKBOOKS_ACCESS_TOKEN: tokens.access,
      QUICKBOOKS_REFRESH_TOKEN: tokens.refresh,
    }),
    /** How the next request to the books goes. */
    troubleNext: (trouble: Trouble) => troubles.push(trouble),
    /** How the next purchase goes; resolves when it has come. */
    troubleNextPurchase: (trouble: Trouble) =>
      new Promise<void>((strike) => purchaseTroubles.push({ trouble, strike })),
  };
}

/**
 * Compares without regard to case. A stored number is compared as a number, so 450 > '1000' is
 * false, and anything else as text, which suits ISO dates. A field the row lacks fails under every
 * operator.
 */
function holds(stored: unknown, operator: string, list: string): boolean {
  const values = [...list.matchAll(new RegExp(VALUE, 'g'))].map(([one]) =>
    one.slice(1, -1).replaceAll(/\\(.)/g, '$1').toLowerCase(),
  );
  const [value = ''] = values;
  const text = String(stored).toLowerCase();
  const order = typeof stored === 'number' ? stored - Number(value) : text.localeCompare(value);
  // LIKE turns % into .* and escapes other special characters: 'off%' becomes ^off.*$ and matches
  // "office supplies". IN looks at the whole list, the others at its first value.
  const outcomes: Record<string, boolean> = {
    '=': order === 0,
    '<': order < 0,
    '>': order > 0,
    '<=': order <= 0,
    '>=': order >= 0,
    IN: values.includes(text),
    LIKE: new RegExp(`^${value.replaceAll(/[^\w%]/g, String.raw`\$&`).replaceAll('%', '.*')}$`).test(text),
  };
  return stored !== undefined && outcomes[operator.toUpperCase()] === true;
}
