import { issueAccessToken, readAccessToken } from './accessToken.ts';
import { refuse, type ApiAnswer } from './apiAnswer.ts';
import type { AccountStore, Person } from './store.ts';
import { unavailable } from './unavailable.ts';

export interface ApiRequest {
  method: string;
  /** Below the base address, without the query. */
  path: string;
  authorization: string | undefined;
  body: Record<string, unknown>;
}

export interface ApiContext {
  store: AccountStore;
  now: () => number;
  /** The address of a login's own page. */
  pageAddress: (page: string) => string;
}

const loginLifetimeSeconds = 15 * 60;
const pollIntervalSeconds = 1;

function textOf(body: Record<string, unknown>, field: string): string | null {
  const value = body[field];
  return typeof value === 'string' && value !== '' ? value : null;
}

function toUser(person: Person) {
  return { ...person, emailVerified: false, avatarUrl: null };
}

function refresh({ store, now }: ApiContext, body: Record<string, unknown>): ApiAnswer {
  const token = textOf(body, 'refreshToken');
  if (!token) return refuse(400, 'The request holds no refresh token.');
  const session = store.rotateRefreshToken(token);
  if (!session) return refuse(401, 'You have been signed out. Sign in again.');
  const accessToken = issueAccessToken(store.signingKey, session.personId, now());
  return { status: 200, body: { accessToken, refreshToken: session.refreshToken } };
}

function startLogin({ store, pageAddress }: ApiContext): ApiAnswer {
  const login = store.startLogin(loginLifetimeSeconds * 1000);
  return {
    status: 200,
    body: {
      device_code: login.deviceCode,
      user_code: login.userCode,
      verification_uri: pageAddress(login.page),
      interval: pollIntervalSeconds,
      expires_in: loginLifetimeSeconds,
    },
  };
}

function pollLogin({ store, now }: ApiContext, body: Record<string, unknown>): ApiAnswer {
  const deviceCode = textOf(body, 'device_code');
  if (!deviceCode) return refuse(400, 'The request holds no device code.');
  const login = store.findLogin(deviceCode);
  if (!login || login.collected || login.expiresAt <= now()) {
    return refuse(400, 'This sign-in has expired. Start it again.');
  }
  const person = login.personId === null ? null : store.getPerson(login.personId);
  if (!person) return refuse(200, 'authorization_pending');
  const refreshToken = store.collectLogin(login);
  return {
    status: 200,
    body: {
      accessToken: issueAccessToken(store.signingKey, person.id, now()),
      refreshToken,
      user: toUser(person),
      isNewUser: login.isNewPerson,
    },
  };
}

/** Answers what the application asks of its account service. */
export function answerApi(context: ApiContext, request: ApiRequest): ApiAnswer {
  const { method, path, authorization, body } = request;
  switch (`${method} ${path}`) {
    case 'POST /auth/refresh':
      return refresh(context, body);
    case 'POST /auth/oauth/github/start':
      return startLogin(context);
    case 'POST /auth/oauth/github/poll':
      return pollLogin(context, body);
    default: {
      const token = authorization?.replace(/^Bearer /, '') ?? '';
      const signedIn = readAccessToken(context.store.signingKey, token, context.now()) !== null;
      return unavailable(method, path, signedIn);
    }
  }
}
