import { fork, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { copyFileSync, existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, request as ask } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buffer, text } from 'node:stream/consumers';
import { GmailStandIn } from '#tests/support/standIns/gmail/gmailStandIn.ts';
import { startModelStandIns, type ModelStandIns, type Part } from '#tests/support/standIns/modelStandIns.ts';
import { startQuickbooksStandIn } from '#tests/support/standIns/quickbooksStandIn.ts';
import { kill } from '../processes.ts';
import { playAgent } from './playAgent.ts';
import type { FromTavrin, Orders } from './quarterProcess.ts';
import { MAILBOXES, OWNERS, tokenOf, type Account, type MailboxName } from './works.ts';

/**
 * A port on this machine where normally nothing listens, so a call there is refused at once and
 * reaches no real service.
 */
const NOBODY = 'http://127.0.0.1:1';
const RESTART_MS = 120_000;

type Answer<Name extends keyof Orders> = Awaited<ReturnType<Orders[Name]>>;

/** All that is not Tavrin: the services, the computer with its clock, and the owner's hands. */
export class World {
  now: number;
  readonly mail: Record<MailboxName, GmailStandIn> = { shop: new GmailStandIn(), office: new GmailStandIn() };
  books!: Awaited<ReturnType<typeof startQuickbooksStandIn>>;
  isVendorAway = false;
  isBudgetSpent = false;
  isOffline = false;
  /** Mailboxes list each mail twice, and models ask for each call twice. */
  isStuttering = false;
  readonly signedOut = new Set<Account>();
  readonly folder = mkdtempSync(join(tmpdir(), 'tavrin-quarter-'));
  #tavrin!: ChildProcess;
  /** Has loaded everything and waits for its turn. */
  #next!: ChildProcess;
  #env: NodeJS.ProcessEnv = {};
  /** Those to come, for each of which a process is loaded beforehand. */
  #crashes = 0;
  /**
   * Filled as each service comes up, so `end` can also clean up after a `begin` that failed
   * halfway.
   */
  #stops: (() => unknown)[] = [];
  #orders = 0;
  #trap: { struck: Promise<unknown>; spring: () => Promise<unknown> } | undefined;
  /**
   * Waiters by order number. The numbers go on across restarts. An order whose process is killed
   * gets no answer, which is why `pass` gives its order again.
   */
  readonly #answers = new Map<number, (done: Extract<FromTavrin, { kind: 'done' }>) => void>();

  readonly #program: string;

  constructor(now: number, program = new URL('quarterProcess.ts', import.meta.url).href) {
    this.now = now;
    this.#program = program;
  }

  async begin(crashes: number): Promise<void> {
    this.#crashes = crashes;
    for (const id of MAILBOXES) {
      const gmail = await this.mail[id].start();
      gmail.accessToken = tokenOf(id);
      gmail.mailbox.account = OWNERS[id];
      gmail.mailbox.now = () => this.now;
      this.#stops.push(() => gmail.stop());
    }
    this.books = await startQuickbooksStandIn();
    this.#stops.push(() => this.books.stop());
    const google = await this.#startGoogle();
    const models: ModelStandIns = await startModelStandIns({
      answer: (request) => {
        // Being offline wins over an absent vendor: the connection drops and no error is answered.
        if (this.isOffline) return [{ drop: true }];
        if (this.isVendorAway) return [{ fail: 'overloaded' }];
        const parts = playAgent(request);
        return this.isStuttering ? parts.map(saidTwice) : parts;
      },
    });
    this.#stops.push(() => models.stop());
    mkdirSync(join(this.folder, 'workspaces/default'), { recursive: true });
    this.#env = {
      ...process.env,
      ...models.env,
      ...this.books.env,
      GOOGLE_API_URL: google,
      GOOGLE_OAUTH_URL: google,
      TAVRIN_USER_DATA: this.folder,
      TAVRIN_OFFLINE: '1',
      TAVRIN_ADVISORY_URL: NOBODY,
      TAVRIN_NPM_REGISTRY_URL: NOBODY,
      TAVRIN_PYPI_REGISTRY_URL: NOBODY,
      LOG_LEVEL: process.env.LOG_LEVEL ?? 'silent',
    };
    this.#load();
    await this.#start();
    await this.order('moveIn');
  }

  /** One address for both accounts: a call belongs to the one whose token it carries. */
  async #startGoogle(): Promise<string> {
    const server = createServer((incoming, response) => {
      if (this.isOffline) return void incoming.destroy();
      void buffer(incoming).then((body) => {
        // Ordinary calls carry the token in their header. A call to `/token` is also searched in
        // its body, since `signIn` stores the same token as the refresh token.
        const signature = `${incoming.headers.authorization}${incoming.url === '/token' ? String(body) : ''}`;
        const id = MAILBOXES.find((each) => signature.includes(tokenOf(each))) ?? 'shop';
        const { method, headers, url } = incoming;
        const call = ask(`${this.mail[id].env.GOOGLE_API_URL}${url}`, { method, headers }, (answer) => {
          response.writeHead(answer.statusCode ?? 500, answer.headers);
          if (!this.isStuttering) answer.pipe(response);
          else void text(answer).then((said) => response.end(listedTwice(said)));
        });
        call.on('error', () => response.destroy());
        call.end(body);
      });
    });
    await once(server.listen(0, '127.0.0.1'), 'listening');
    this.#stops.push(() => {
      server.closeAllConnections();
      server.close();
    });
    return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  }

  /**
   * Forks without starting: the process waits for `begin`, so a restart need not wait for its
   * modules to load.
   */
  #load(): void {
    this.#next = fork(new URL('../worker.ts', import.meta.url), [this.#program, this.folder], {
      env: this.#env,
      // Not those of the test runner.
      execArgv: [],
      stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
    });
  }

  /**
   * The time goes through a file because the process may have been forked long before it was
   * known. The `exit` listener stays on, but once `ready` has settled its rejection changes
   * nothing, so a later crash does not fail here.
   */
  async #start(): Promise<void> {
    writeFileSync(join(this.folder, 'now'), String(this.now));
    this.#tavrin = this.#next;
    this.#tavrin.send('begin');
    const ready = Promise.withResolvers<void>();
    this.#tavrin.once('exit', (code) =>
      ready.reject(new Error(`Tavrin ended with ${code} while it started`)),
    );
    this.#tavrin.on('message', (message: FromTavrin) => {
      if (message.kind === 'ready') ready.resolve();
      if ('now' in message) this.now = message.now;
      if (message.kind === 'done') this.#answers.get(message.id)?.(message);
    });
    await ready.promise;
    // Keeps one spare per announced crash. With 2, this loads one at the first start and one at
    // the second, and the third start loads none; a crash beyond that number would find no fresh
    // process.
    if (this.#crashes-- > 0) this.#load();
  }

  async order<Name extends keyof Orders>(
    name: Name,
    ...args: Parameters<Orders[Name]>
  ): Promise<Answer<Name>> {
    // The waiter is entered before the message goes out. An error in the other process comes back
    // as text and is thrown here.
    const id = ++this.#orders;
    const { promise, resolve } = Promise.withResolvers<Extract<FromTavrin, { kind: 'done' }>>();
    this.#answers.set(id, resolve);
    this.#tavrin.send({ id, name, args });
    const { value, error } = await promise;
    this.#answers.delete(id);
    if (error) throw new Error(error);
    return value as Answer<Name>;
  }

  /** Lets Tavrin work until then, through whatever befalls it meanwhile. */
  async pass(until: number): Promise<void> {
    let life = this.#tavrin;
    let passing = this.order('pass', until);
    while (true) {
      // Read at the top of each round, so a trap has to be set before `pass` or by a spring; one
      // set while the race runs is not noticed until the next round.
      const trap = this.#trap;
      const sprung = trap?.struck.then(() => trap);
      const first = await Promise.race([passing.then(() => undefined), ...(sprung ? [sprung] : [])]);
      if (!first) return;
      this.#trap = undefined;
      await first.spring();
      // The same process is still at the first order, so waiting goes on. A new one knows nothing
      // of it and is given the order again, which is harmless because `until` is a point in time
      // and not a duration.
      if (life === this.#tavrin) continue;
      life = this.#tavrin;
      passing = this.order('pass', until);
    }
  }

  /** Once something has struck, the trap springs in the middle of Tavrin's work. */
  trap(struck: Promise<unknown>, spring: () => Promise<unknown>): void {
    this.#trap = { struck, spring };
  }

  /** What has not struck by the evening does not strike any more. */
  calmDown(): void {
    this.#trap = undefined;
    this.isStuttering = false;
    for (const gmail of Object.values(this.mail)) gmail.heal();
  }

  signOut(id: MailboxName): void {
    this.signedOut.add(id);
    this.mail[id].isSignInOver = true;
  }

  async signIn(id: MailboxName): Promise<void> {
    this.signedOut.delete(id);
    this.mail[id].isSignInOver = false;
    await this.order('signIn', id);
  }

  expireBooks(): void {
    this.signedOut.add('books');
    this.books.expireSignIn();
  }

  async signInToBooks(): Promise<void> {
    this.signedOut.delete('books');
    // The count makes the tokens new: after 2 renewals the next are `access-3` and `refresh-3`.
    const turn = ++this.books.tokens.renewals;
    Object.assign(this.books.tokens, { access: `access-${turn}`, refresh: `refresh-${turn}` });
    await this.order('signInToBooks', this.books.signedIn());
  }

  async setBudget(dollars: number): Promise<void> {
    this.isBudgetSpent = dollars < 1;
    await this.order('setBudget', String(dollars));
  }

  /** Ends Tavrin in the middle of whatever it does, and starts it again. */
  async crash({ isPowerCut = false } = {}): Promise<void> {
    await kill(this.#tavrin);
    const data = join(this.folder, 'workspaces/default/workspace.db');
    // Possible only after the kill, while no process has the files open. The database and its log
    // go back to their `.on-disk` copies where these exist; the `-shm` file is dropped because
    // SQLite rebuilds it from the log.
    if (isPowerCut) {
      rmSync(`${data}-shm`, { force: true });
      rmSync(`${data}-wal`, { force: true });
      for (const file of [data, `${data}-wal`]) {
        if (existsSync(`${file}.on-disk`)) copyFileSync(`${file}.on-disk`, file);
      }
    }
    this.now += RESTART_MS;
    await this.#start();
  }

  async end(): Promise<void> {
    // Without a spare left, both fields hold the same process, hence the set. Either is undefined
    // if `begin` failed early. The folder goes last, when nobody writes to it any more.
    for (const tavrin of new Set([this.#tavrin, this.#next]))
      if (tavrin?.exitCode === null) await kill(tavrin);
    for (const stop of this.#stops) await stop();
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

/**
 * Calls a, b become a, b, a, b; parts without calls stay as they are.
 */
const saidTwice = (part: Part): Part =>
  typeof part === 'object' && 'calls' in part ? { ...part, calls: [...part.calls, ...part.calls] } : part;

/**
 * Here each mail is followed by its double: a, b become a, a, b, b. An answer without `messages`
 * gains none.
 */
function listedTwice(answer: string): string {
  const said = JSON.parse(answer || '{}') as { messages?: unknown[] };
  return JSON.stringify({ ...said, messages: said.messages?.flatMap((mail) => [mail, mail]) });
}
