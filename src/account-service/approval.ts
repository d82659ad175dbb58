import { seal, sameSecret } from './secrets.ts';
import type { AccountStore, Login } from './store.ts';
import type { Page } from './pages/layout.ts';
import { expiredPage, signedInPage, signInPage, type SignInFields } from './pages/signInPage.ts';

export interface ApprovalContext {
  store: AccountStore;
  now: () => number;
  /** Where the pages on terms and privacy stand. */
  documents: string;
}

/** Belongs to one login and is worthless once that login is approved. */
function formTokenOf(store: AccountStore, login: Login): string {
  return seal(store.signingKey, `form:${login.id}`);
}

function closedPage(login: Login, now: number): Page | null {
  if (login.personId !== null) return signedInPage();
  return login.expiresAt <= now ? expiredPage() : null;
}

export function showApproval({ store, now, documents }: ApprovalContext, login: Login): Page {
  const person = store.lastPerson();
  return (
    closedPage(login, now()) ??
    signInPage({
      fields: { name: person?.name ?? '', email: person?.email ?? '' },
      problems: {},
      formToken: formTokenOf(store, login),
      documents,
    })
  );
}

function readField(form: URLSearchParams, name: keyof SignInFields): string {
  // Control characters would end up in greetings and in the heads of emails.
  return (form.get(name) ?? '')
    .replaceAll(/[\p{Cc}\s]+/gu, ' ')
    .trim()
    .slice(0, 200);
}

/** Signs the login in, or answers the page that says what is missing. Null means done. */
export function submitApproval(
  { store, now, documents }: ApprovalContext,
  login: Login,
  form: URLSearchParams,
): Page | null {
  const closed = closedPage(login, now());
  if (closed) return closed;
  const formToken = formTokenOf(store, login);
  const fields = { name: readField(form, 'name'), email: readField(form, 'email') };
  const problems: Partial<SignInFields> = {};
  if (fields.name === '') problems.name = 'Enter your name.';
  if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(fields.email)) {
    problems.email = 'Enter a full address, like name@company.com.';
  }
  const genuine = sameSecret(form.get('formToken') ?? '', formToken);
  if (genuine && Object.keys(problems).length === 0) {
    store.approveLogin(login, fields.name, fields.email);
    return null;
  }
  return signInPage({ fields, problems, formToken, documents });
}
