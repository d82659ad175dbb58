// The instructions of skills that come with Tavrin: markdown, as an agent reads them.

export const seoOptimizer = `## When to use
When a page, post or product text should be found through search. The reader comes first: a change that makes the text worse to read is not made.

## Steps
1. Name the one search intent that the page serves: to learn, to compare, to buy or to find a place. Ask if it is not clear.
2. Choose one main phrase and three to five related ones, in words that customers use. With a search tool, look at what ranks for it now. Without one, say that the volumes are not checked.
3. Write the parts:
   - **Title**: up to 60 characters, main phrase near the front, different from every other page.
   - **Meta description**: up to 155 characters, says what the reader gets, ends with a reason to click.
   - **Address**: short, lower case, words joined by hyphens.
   - **One H1**, and H2s that a reader could skim as a summary.
4. Use the main phrase in the first 100 words and where it comes naturally. Never repeat it for the sake of counting.
5. Answer the question of the page in its first paragraph.
6. Add two to four links to related pages of the same site, with words that say where they lead.
7. Describe every image in its alternative text.

## Never
Hidden text, invented reviews or facts, copied paragraphs, or a promise of a position in the results.

## Output
A table with title, description, address and headings; the revised text; and a short list of what the owner has to do on the site.`;

/**
 * The catalog offers this text as "tavrin/meeting-notes". Its rules keep gaps visible instead of
 * filled: if the notes say that someone should call Lindner, the row reads "Call Lindner", "**no
 * owner yet**", "no date". The markers are fixed wording, so that an owner can search for them. A
 * proposal that was neither agreed nor put to the group stays out of the decisions. The table at
 * the end shows the columns in the order that the output format names them; change both together,
 * or the example will contradict the rule.
 */
export const meetingNotes = `## When to use
To turn raw notes or a transcript into something that people who were not there can act on.

## Output format
1. **Meeting**: subject, date, who was there.
2. **Summary**: three to five sentences. What was it about, and what came of it?
3. **Decisions**: each as one sentence that still makes sense in a year.
4. **Action items**: a table of task, owner and due date. Begin each task with a verb.
5. **Open questions**: each with the person who can answer it.

## Rules
- An action item needs an owner who was named. Write "**no owner yet**" if nobody took it; never assign one yourself.
- Write "no date" in place of a guess.
- A proposal is not a decision. It counts as decided only when someone said so or nobody objected after it was put to the group.
- Leave out small talk, repetitions and who said what, unless the position of a person matters.
- Correct names with the help of the workspace's contacts. Mark words that the transcript garbled as [unclear].
- Keep personal or confidential remarks out and tell the owner that you did.

## Example of an action item
| Task | Owner | Due |
| --- | --- | --- |
| Send the revised offer to Lindner | Mara | 12 March |`;

/**
 * The limits are meant to be checked by counting. The sample subject has 44 characters and so fits
 * the 60 allowed, and three points may stay in a sentence while a fourth turns them into a list.
 * The 150 words are softer and give way when the matter needs more. The last rule makes a draft
 * the normal result, and sending takes a request from the owner; the invoice instructions hold the
 * same rule in their own words, so a change of policy has to be made in both texts.
 */
export const emailDrafting = `## When to use
For any business e-mail: requests, answers, follow-ups, reminders, announcements, refusals.

## Structure
1. **Subject**: what it is about and what is wanted, up to 60 characters. "Approval needed by Thursday: spring brochure".
2. **First sentence**: the ask or the news. Reasons come after it.
3. **Details**: only what the reader needs in order to act. More than three points become a list.
4. **Close**: one clear next step, with a date, and who takes it.

Keep it under 150 words unless the matter needs more. One e-mail, one ask.

## By kind
- **Request**: say why it is them that you ask, and make it easy to say yes.
- **Follow-up**: repeat the ask in full; the reader should not have to search. No "just checking in".
- **Reminder of a payment**: invoice number, amount, due date, how to pay. Friendly the first time, firm the second.
- **Bad news**: say it in the first two sentences, then what happens now. Apologize once, for something definite.
- **Refusal**: thank, decline clearly, offer an alternative if there is a real one.

## Rules
- Match how the reader writes: their greeting, their length, first or last name.
- Never invent facts, dates, attachments or promises. Mark gaps as [to confirm].
- When answering, deal with every question that was asked.
- Draft first. Send only when the owner has asked for it.`;

/**
 * Asking for what is missing stands before the sections because several of them depend on it:
 * without a pay range the offer cannot be written, and the text forbids making one up. The caps
 * work together. A sixth requirement has to be dropped, or moved to the good-to-have list if that
 * still has fewer than three. "Five years of sales experience" would become the skill behind it,
 * unless the law demands the years. The closing note on local law speaks to the owner, not to
 * applicants, so it does not belong in the advertisement itself.
 */
export const jobDescriptions = `## When to use
To advertise a position. The text should bring the right people to apply and let the wrong ones see that they need not.

## Ask for what is missing
Title, place and hours, who the person reports to, the pay range, what they must achieve in the first year, and how to apply. Never invent pay or benefits.

## Sections
1. **Title**: the word that applicants search for. No "ninja", "rockstar" or internal grades.
2. **Why this job** (three sentences): what the business does and what this person changes.
3. **What you will do**: five to seven tasks, the most frequent first, each beginning with a verb.
4. **What you need**: five requirements at most, and only those without which the work cannot be done.
5. **Good to have**: three at most.
6. **What we offer**: pay range, hours, leave, place of work, training.
7. **How to apply**: what to send, to whom, until when, and when they will hear back.

## Inclusive wording
- Address the reader as "you". No gendered titles or pronouns.
- Ask for skills, not for years or a certain degree, unless the law demands it.
- No "young team", "native speaker", "digital native" or "recent graduate": they exclude people by age or origin, which is unlawful in many places.
- State physical demands only when the work has them, and say that adjustments are possible.

Keep it between 300 and 600 words. End with a note to the owner on anything that local law may want to see, such as the pay range.`;
