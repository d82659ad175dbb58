import { randomBytes, randomUUID } from 'node:crypto';
import { closeSync, openSync, renameSync } from 'node:fs';
import Database from 'better-sqlite3';
import { fingerprint, randomSecret } from './secrets.ts';

const schema = `
  CREATE TABLE IF NOT EXISTS keys (name TEXT PRIMARY KEY, value BLOB NOT NULL) STRICT;
  CREATE TABLE IF NOT EXISTS people (
    id TEXT PRIMARY KEY,
    email TEXT NOT NULL UNIQUE COLLATE NOCASE,
    name TEXT NOT NULL,
    last_seen_at INTEGER NOT NULL
  ) STRICT;
  CREATE TABLE IF NOT EXISTS sessions (
    id TEXT PRIMARY KEY,
    person_id TEXT NOT NULL REFERENCES people (id),
    token TEXT NOT NULL UNIQUE,
    previous_token TEXT UNIQUE
  ) STRICT;
  CREATE TABLE IF NOT EXISTS logins (
    device_code TEXT PRIMARY KEY,
    page TEXT NOT NULL UNIQUE,
    user_code TEXT NOT NULL,
    expires_at INTEGER NOT NULL,
    person_id TEXT REFERENCES people (id),
    is_new_person INTEGER NOT NULL DEFAULT 0,
    collected INTEGER NOT NULL DEFAULT 0
  ) STRICT;
`;

/** A finished or forgotten login is remembered this long, so that its page can say what became of it. */
const keepLoginsMs = 24 * 60 * 60 * 1000;

export interface Person {
  id: string;
  email: string;
  name: string;
}

export interface Login {
  /** The fingerprint of its device code. */
  id: string;
  userCode: string;
  expiresAt: number;
  personId: string | null;
  isNewPerson: boolean;
  collected: boolean;
}

export interface StartedLogin {
  deviceCode: string;
  userCode: string;
  /** The secret in the address of this login's page. */
  page: string;
}

export interface StoreOptions {
  file: string;
  report: (problem: unknown) => void;
  now?: () => number;
}

export type AccountStore = ReturnType<typeof openAccountStore>;

interface LoginRow {
  device_code: string;
  user_code: string;
  expires_at: number;
  person_id: string | null;
  is_new_person: number;
  collected: number;
}

function toLogin(row: LoginRow | undefined): Login | null {
  if (!row) return null;
  return {
    id: row.device_code,
    userCode: row.user_code,
    expiresAt: row.expires_at,
    personId: row.person_id,
    isNewPerson: row.is_new_person === 1,
    collected: row.collected === 1,
  };
}

/** Eight consonants, so that a code spells no word and holds nothing that is easily misread. */
function newUserCode(): string {
  const letters = 'BCDFGHJKLMNPQRSTVWXZ';
  const code = Array.from(randomBytes(8), (byte) => letters[byte % letters.length]).join('');
  return `${code.slice(0, 4)}-${code.slice(4)}`;
}

function openDatabase({ file, now, report }: Required<StoreOptions>): Database.Database {
  closeSync(openSync(file, 'a', 0o600));
  const db = new Database(file, { timeout: 2000 });
  try {
    return db.exec(schema);
  } catch (error) {
    db.close();
    const code = error instanceof Database.SqliteError ? error.code : '';
    if (!/^SQLITE_(NOTADB|CORRUPT)/.test(code)) throw error;
    // Nobody could sign in again with a damaged file, and all that a new one costs is one sign-in.
    const aside = `${file}.damaged-${now()}`;
    renameSync(file, aside);
    report(`The accounts on this computer could not be read and were set aside as ${aside}`);
    return openDatabase({ file, now, report });
  }
}

/** Who has an account on this computer, and what admits them. Secrets are stored as fingerprints only. */
export function openAccountStore({ file, report, now = Date.now }: StoreOptions) {
  const db = openDatabase({ file, now, report });
  db.prepare("INSERT OR IGNORE INTO keys (name, value) VALUES ('signing', ?)").run(randomBytes(32));
  const { value: signingKey } = db.prepare("SELECT value FROM keys WHERE name = 'signing'").get() as {
    value: Buffer;
  };

  function getPerson(id: string): Person | null {
    return (
      (db.prepare('SELECT id, email, name FROM people WHERE id = ?').get(id) as Person | undefined) ?? null
    );
  }

  return {
    signingKey,
    getPerson,

    /** Whoever signed in last: the next sign-in is offered to them. */
    lastPerson(): Person | null {
      const row = db.prepare('SELECT id, email, name FROM people ORDER BY last_seen_at DESC LIMIT 1').get();
      return (row as Person | undefined) ?? null;
    },

    startLogin(lifetimeMs: number): StartedLogin {
      const login = { deviceCode: randomSecret(), page: randomSecret(), userCode: newUserCode() };
      db.prepare('DELETE FROM logins WHERE expires_at < ?').run(now() - keepLoginsMs);
      // Tavrin waits for the latest only. On an older page the owner would read that all is set up, and it is not.
      db.prepare('UPDATE logins SET expires_at = ? WHERE person_id IS NULL AND expires_at > ?').run(
        now(),
        now(),
      );
      db.prepare('INSERT INTO logins (device_code, page, user_code, expires_at) VALUES (?, ?, ?, ?)').run(
        fingerprint(login.deviceCode),
        fingerprint(login.page),
        login.userCode,
        now() + lifetimeMs,
      );
      return login;
    },

    findLogin(deviceCode: string): Login | null {
      const row = db.prepare('SELECT * FROM logins WHERE device_code = ?').get(fingerprint(deviceCode));
      return toLogin(row as LoginRow | undefined);
    },

    findLoginByPage(page: string): Login | null {
      const row = db.prepare('SELECT * FROM logins WHERE page = ?').get(fingerprint(page));
      return toLogin(row as LoginRow | undefined);
    },

    /** Signs the login in as the person with this address, who is added when nobody has it. */
    approveLogin(login: Login, name: string, email: string): void {
      db.transaction(() => {
        const added = db
          .prepare('INSERT OR IGNORE INTO people (id, email, name, last_seen_at) VALUES (?, ?, ?, ?)')
          .run(randomUUID(), email, name, now());
        db.prepare('UPDATE people SET name = ?, email = ?, last_seen_at = ? WHERE email = ?').run(
          name,
          email,
          now(),
          email,
        );
        db.prepare(
          `UPDATE logins SET is_new_person = ?, person_id = (SELECT id FROM people WHERE email = ?)
           WHERE device_code = ? AND person_id IS NULL`,
        ).run(added.changes, email, login.id);
      })();
    },

    /** Starts the session of an approved login, once: null when it was already handed out. */
    collectLogin(login: Login): string | null {
      return db.transaction(() => {
        const { changes } = db
          .prepare(
            'UPDATE logins SET collected = 1 WHERE device_code = ? AND person_id IS NOT NULL AND collected = 0',
          )
          .run(login.id);
        if (changes === 0) return null;
        const token = randomSecret();
        db.prepare('INSERT INTO sessions (id, person_id, token) VALUES (?, ?, ?)').run(
          randomUUID(),
          login.personId,
          fingerprint(token),
        );
        return token;
      })();
    },

    /**
     * Exchanges a refresh token for the next one. The token before stays good until its successor is used:
     * only then is it certain that the answer arrived and was stored.
     */
    rotateRefreshToken(token: string): { personId: string; refreshToken: string } | null {
      const given = fingerprint(token);
      const next = randomSecret();
      const row = db
        .prepare(
          `UPDATE sessions SET previous_token = ?, token = ? WHERE token = ? OR previous_token = ?
           RETURNING person_id`,
        )
        .get(given, fingerprint(next), given, given) as { person_id: string } | undefined;
      return row ? { personId: row.person_id, refreshToken: next } : null;
    },

    close(): void {
      db.close();
    },
  };
}
