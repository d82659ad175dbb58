/*
 * Holds findDoubtful between two demands: each made-up password in each sentence must raise at
 * least one passage, and lines that merely mention logins, codes or amounts must raise none. A
 * table in between pins what a passage shows. Widening a pattern puts the harmless lines at risk
 * and narrowing one the sentences, so a change has to be run against both lists.
 */
import { expect, it } from 'vitest';
import { findDoubtful } from './findDoubtful.ts';

/**
 * Split at spaces, so no entry may contain one. Each has six characters or more, with a figure or
 * an inner sign among its letters: Hund&Katze has no figure and counts only for its &. Plain words
 * need a clearer context and are tried in the table below.
 */
const PASSWORDS =
  'Sommer2024! tulips4711 P@ssw0rd Hund&Katze geheim!23 hunter22 Qwertz12 xK9$mPq2 Berlin#1989 ann1975 k3ks-dose'.split(
    ' ',
  );

/** As owners write a login into an agent's instructions. */
const SENTENCES = [
  'Log in to the portal as ann@x.example with the password {} and get the invoices.',
  'Portal login: ann@x.example / {}',
  'The password is {}',
  'Password {}',
  'password={}',
  'PW: {}',
  'pw {}',
  'PWD {} works',
  'Pass: {}',
  'pass {}',
  'Use {} as the password.',
  '{} is the password for the shop',
  'Sign in with ann@x.example and {}, then open Orders.',
  'User ann, password {}',
  'user: ann\npass: {}',
  'Username ann / password {}',
  'Credentials: ann / {}',
  'The login is ann and the password for it is {}',
  'Go to shop.example, log in (ann@x.example, {}) and download all bills',
  'Our credentials are ann@x.example:{}',
  'ann@x.example/{}',
  'ann@x.example | {}',
  'If it asks for a password, type {}',
  'enter the password "{}" when asked',
  'the wifi password for guests is {}',
  'passcode {}',
  'My password there is still {}.',
  'Passwort: {}',
  'Passwort {}',
  'Das Passwort ist {}',
  'Das Passwort lautet {}.',
  'Kennwort: {}',
  'Melde dich mit ann@x.example und {} an.',
  'Logge dich als ann mit {} ein',
  'Zugangsdaten: ann / {}',
  'Zugang: ann@x.example, {}',
  'Benutzer ann, Passwort {}',
  'Benutzername: ann, Kennwort: {}',
  'Einloggen mit ann@x.example / {}',
  'Anmeldung: ann@x.example {}',
  'nimm {} als Passwort',
  'Das Kennwort für das Portal ist {}',
  'PW für den Shop: {}',
  'Login ann@x.example, PW {}',
  'Passwort fürs Kundenportal: {}',
  'Mit dem Passwort {} kommst du rein',
  'Zugangsdaten für DATEV: ann / {}',
  'Konto ann, Passwort {}',
  'Mot de passe : {}',
  'Contraseña: {}',
  'Wachtwoord {}',
];

it('finds a password in whatever words an owner has put it', () => {
  // As a replacement text, $& or $$ in a password would be expanded. The $m in xK9$mPq2 is no such
  // sequence and arrives unchanged.
  const texts = SENTENCES.flatMap((sentence) => PASSWORDS.map((word) => sentence.replace('{}', word)));
  // Comparing the missed texts with an empty list makes a failure print the very sentences that
  // slipped through.
  expect(texts.filter((text) => findDoubtful(text).length === 0)).toEqual([]);
});

// In the first row both 'Log' and 'password' lead to tulip7!, yet it is shown once, with six words
// before it and two after. Tulpenzwiebel and swordfish have no figures and are found only because
// they are assigned and end what is said. The last row has no word about logins at all; the form
// of the key is enough.
it.each([
  [
    'Ask Dana. Log in as ann@x.example with the password tulip7! and get the bills.',
    'ann@x.example with the password tulip7!',
  ],
  ['Passwort: Tulpenzwiebel', 'Passwort: Tulpenzwiebel'],
  ['The password is swordfish and the user is ann', 'The password is swordfish'],
  ['Zugangsdaten\nann / tulip7!', 'ann / tulip7!'],
  ['The door code is 4711.', 'door code is 4711'],
  ['Der Türcode ist 4711', 'Türcode ist 4711'],
  ['Use abc_live_9f8e7d6c5b4a39281706f5e4', 'abc_live_9f8e7d6c5b4a39281706f5e4'],
])('shows the passage of %j', (text, passage) => {
  // One element in the list means exactly one passage; the words around the expected part are left
  // open.
  expect(findDoubtful(text)).toEqual([expect.stringContaining(passage)]);
});

/** None of them holds a secret. */
const HARMLESS = `
Never ask for the password: customers reset it themselves.
password: {{credential:bank2/password}}
Log in to the portal and download invoice RE-2024-118.
Sign in every Monday at 9am and open the Q3-2024 report.
If the password is wrong, stop and tell me.
The password is stored in the vault.
The password is kept in the safe in room 12.
Das Passwort ist im Tresor gespeichert.
Passwort: siehe Tresor
Das Passwort ist abgelaufen, wenn der Login 3 mal scheitert.
Customers who forgot their password get a link that is valid for 24 hours.
Ask the owner before you change a password or a login.
Log in to Lexware and export last month as report-2024.csv.
Melde dich beim Portal an und lade die Rechnung 2024-0815 herunter.
Login data is never written into a mail.
Read the mails of info@x.example and answer within 2 days.
Send it to ann@x.example and bob@y.example.
Write to ann@x.example, Dana, every 2nd week.
Order 12 boxes of A4 paper with the account of the shop.
Our account manager is Dana Miller, +49 30 1234567.
Use the order code 4711-A on every invoice.
The zip code is 90210.
Promo code SUMMER24 gives 10% off.
Tell customers that their PIN comes by mail.
Bei Fragen zum Passwort verweise auf die Hilfeseite.
A password needs at least 12 characters, one number and one sign.
Passwords must be changed every 90 days (ISO27001).
Sign in with Google.
Log in with the saved credentials, then open https://portal.example/invoices?year=2024.
Use the saved login of the supplier; never type a password yourself.
The token is refreshed every 60 minutes.
Account 1200 is the bank, account 8400 sales with 19% VAT.
Konto 1200 ist die Bank, 8400 sind Erlöse 19% USt.
User stories: as a user I want to see my invoices.
Benutzer ohne Zugang bekommen eine E-Mail.
Check our LinkedIn account on 12.03.2024 at 10:30.
Collect all bids over $10,000 due by 2024-12-31 and send them to sales@x.example / Dana.
Buche Belege auf Konto 4930 (Bürobedarf) mit 19%.
Post three updates a week on the company account, e.g. about our B2B offer.
Compare the prices in Q1/2024 with Q1/2025.
The username is the customer's e-mail address.
Login pages are not to be opened.
PW stands for power washing.
Pass the order on to Dana by 5pm.
Pass on what you find, at most 10 lines.
Make a pass over the 2024 figures and pass the totals to accounting@x.example.
Sign in sheet for room 204B is on the wall.
`;

it('asks about nothing that only speaks of passwords, logins and numbers', () => {
  // Line by line, because findDoubtful reads a line that speaks of a login together with the next,
  // and neighbours here are unrelated. RE-2024-118 passes as an invoice number. SUMMER24 does look
  // chosen, but 'Promo code' is no word that makes it search.
  expect(HARMLESS.split('\n').flatMap((line) => findDoubtful(line))).toEqual([]);
});
