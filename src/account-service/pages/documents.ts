/*
 * Holds the two fixed legal texts and turns the one asked for into a `Page`. Both are built once,
 * when the module loads, and `documentPage` wraps them in a sheet with the logo. The server calls
 * it for `/terms` and `/privacy` behind the documents secret and hands the result to `renderPage`,
 * which adds the head, the style and the headers.
 */
import type { LegalDocument } from '#shared/schemas/account.ts';
import { html } from './html.ts';
import { logo, type Page } from './layout.ts';

const terms = html`<h1>Terms</h1>
  <p class="quiet">July 11, 2026</p>
  <p>Tavrin runs on this computer. No company runs it for you, so a few things are in your hands.</p>
  <h2>Agents act in your name</h2>
  <p>
    You decide what they may do. Read what you are asked to approve: an email that has been sent or a record
    that has been changed cannot always be taken back.
  </p>
  <h2>Agents make mistakes</h2>
  <p>
    Check names, amounts and dates before you rely on them. Nothing they write is legal, tax or financial
    advice.
  </p>
  <h2>Other services have their own terms</h2>
  <p>
    The AI providers and services that you connect charge you directly and set their own rules. Use them, and
    Tavrin, only for what you are allowed to do.
  </p>
  <h2>Your work is yours, and so are the backups</h2>
  <p>What you make with Tavrin belongs to you. Nobody else holds a copy, so keep one yourself.</p>`;

const privacy = html`<h1>Privacy</h1>
  <p class="quiet">July 11, 2026</p>
  <p>Tavrin keeps your work on this computer. Some of it leaves when an agent needs another service.</p>
  <h2>What stays here</h2>
  <ul>
    <li>Your rooms, chats, documents and settings.</li>
    <li>The name and email address that you sign in with.</li>
    <li>Your passwords and keys, encrypted with this computer’s keychain.</li>
  </ul>
  <h2>What leaves this computer</h2>
  <ul>
    <li>
      <b>To AI providers:</b> your messages, and the documents and data that an agent works with. They go to
      the provider whose key you have entered.
    </li>
    <li>
      <b>To services that you connect,</b> such as your mailbox: what agents read, write and send there.
    </li>
    <li><b>To websites and search services:</b> what an agent looks up.</li>
  </ul>
  <p>Each of them keeps what it receives under its own rules.</p>
  <h2>Removing your data</h2>
  <p>
    Delete Tavrin’s data folder, and what it keeps on this computer is gone. What other services have received
    stays with them.
  </p>`;

/**
 * The keys are the names in `LegalDocument`, by which `documentPage` looks a text up, so a name
 * added to that type needs an entry here.
 */
const documents = { terms, privacy };

/**
 * The title is plain text that `renderPage` escapes, while the logo and the text are `Html` and go
 * in unchanged. Any name but `terms` gets the privacy title, so a third document needs a case of
 * its own.
 */
export function documentPage(name: LegalDocument): Page {
  return {
    status: 200,
    title: name === 'terms' ? 'Terms · Tavrin' : 'Privacy · Tavrin',
    body: html`<main class="document">
      <article class="sheet">${logo} ${documents[name]}</article>
    </main>`,
  };
}
