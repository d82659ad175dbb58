/*
 * Builds the pages that the owner sees while signing in: the form, the confirmation and the notice
 * of expiry. `signInPage` derives the status and the focused control from the values and problems
 * it is given and keeps nothing itself, so a rejected form is shown again by calling it with the
 * problems filled in. What was typed goes through `html` as text and is escaped there.
 */
import { html, nothing, type Html } from './html.ts';
import { logo, type Page } from './layout.ts';

export interface SignInFields {
  name: string;
  email: string;
}

export interface SignInForm {
  fields: SignInFields;
  /**
   * A field without an entry is in order. A text given here must not be empty: the status would be
   * 422 although `field` showed no message.
   */
  problems: Partial<SignInFields>;
  formToken: string;
  /** Where the pages on terms and privacy stand. */
  documents: string;
}

interface FieldSettings {
  name: keyof SignInFields;
  label: string;
  type: string;
  autofocus: boolean;
}

/**
 * The name serves as id, form key and autocomplete token at once, so a new key has to be valid as
 * all three.
 */
function field(form: SignInForm, { name, label, type, autofocus }: FieldSettings): Html {
  const problem = form.problems[name];
  return html`<label for="${name}">${label}</label>
    <input
      id="${name}"
      name="${name}"
      type="${type}"
      autocomplete="${name}"
      value="${form.fields[name]}"
      maxlength="200"
      required
      ${autofocus ? html`autofocus` : nothing}
      ${problem ? html`aria-invalid="true" aria-describedby="${name}-problem"` : nothing}
    />
    ${problem ? html`<p class="problem" id="${name}-problem">${problem}</p>` : nothing}`;
}

const check: Html = html`<svg viewBox="0 0 24 24" aria-hidden="true">
  <circle cx="12" cy="12" r="10" />
  <path d="m16 9-5.5 5.5L8 12" />
</svg>`;

/**
 * The status also picks the look: 200 gets the tick, any other a plain heading.
 */
function message(status: number, title: string, text: string): Page {
  return {
    status,
    title: `${title} · Tavrin`,
    body: html`<main class="sign-in">
      <div class="sheet">
        ${logo} ${status === 200 ? html`<h1 class="done">${check}${title}</h1>` : html`<h1>${title}</h1>`}
        <p class="quiet">${text}</p>
      </div>
    </main>`,
  };
}

export function signInPage(form: SignInForm): Page {
  const { fields, problems } = form;
  // Exactly one control gets the focus, the first that needs attention. With the name "Marta" and
  // a problem with the email, `focusName` is false, `focusEmail` is true and the status is 422.
  // With both filled in and no problems, the button has it, so that Enter confirms.
  const focusName = problems.name !== undefined || fields.name === '';
  const focusEmail = !focusName && (problems.email !== undefined || fields.email === '');
  return {
    status: problems.name === undefined && problems.email === undefined ? 200 : 422,
    title: 'Set up Tavrin',
    body: html`<main class="sign-in">
      <div class="sheet">
        ${logo}
        <h1>Set up Tavrin</h1>
        <p class="quiet">Your account is kept on this computer only.</p>
        <form method="post">
          <input type="hidden" name="formToken" value="${form.formToken}" />
          ${field(form, { name: 'name', label: 'Your name', type: 'text', autofocus: focusName })}
          ${field(form, { name: 'email', label: 'Email address', type: 'email', autofocus: focusEmail })}
          <button ${focusName || focusEmail ? nothing : html`autofocus`}>Set up</button>
        </form>
      </div>
      <footer>
        <a href="${form.documents}/terms" target="_blank">Terms</a>
        <a href="${form.documents}/privacy" target="_blank">Privacy</a>
      </footer>
    </main>`,
  };
}

export function signedInPage(): Page {
  return message(200, 'Your account is set up', 'You can return to Tavrin.');
}

export function expiredPage(): Page {
  return message(410, 'This page has expired', 'Go back to Tavrin and start again.');
}
