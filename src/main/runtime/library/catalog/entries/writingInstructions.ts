// The instructions of skills that come with Tavrin: markdown, as an agent reads them.

export const humanizeWriting = `## When to use
When a draft reads as if a machine had written it, or the owner asks for a more natural text. Change how it says things, never what it says.

## Steps
1. Read the whole draft and write down its point in one sentence. Everything that does not serve it can go.
2. Delete openings that announce ("In today's fast-paced world", "It is important to note that") and closings that repeat.
3. Replace stock words with plain ones: leverage → use, utilize → use, delve into → look at, robust → strong, seamless → easy, in order to → to.
4. Break patterns that give a machine away:
   - lists of exactly three adjectives or examples;
   - "not only … but also" and "it's not X, it's Y";
   - a dash in every second sentence;
   - paragraphs of equal length, each with a summary at its end.
5. Use contractions where the writer would say them aloud. Put a short sentence after a long one.
6. Prefer the concrete: a name, a number or an example from the draft in place of "various", "numerous" or "significant".
7. Read it aloud in your head. Change whatever you would not say to the reader's face.

## Keep unchanged
Facts, figures, names, quotations, links, legal wording and every promise. Never invent an anecdote or an opinion. If the owner has a writing style, it wins over these rules.

## Example
Before: "Leveraging our robust expertise, we are committed to delivering seamless solutions that meet your unique needs."
After: "We have fitted kitchens for twelve years. Tell us what yours has to do, and we'll draw it."

## Output
The rewritten text, then at most three lines on what changed. No list of every edit.`;

/**
 * The whole text is one template literal, so a backtick, or a dollar sign followed by an opening
 * brace, must be escaped here: the first would end the string, the second would be evaluated as
 * code. The order carries the method: the agent settles which of the two documents is wanted,
 * gathers the facts, asks once for the gaps and only then fills the sections. Open points stay
 * visible through the bracketed mark, so a missing price is never papered over with an invented
 * one. The last check ties section 1 to section 4: what the summary promises must be in scope.
 */
export const proposals = `## When to use
For a client proposal or a statement of work. A proposal persuades; a statement of work fixes what both sides owe. Ask which one is wanted if it is not clear.

## Before writing
Collect these from the workspace and the conversation. Ask once, in one message, for what is missing:
- the client, the person who decides, and the problem in their own words;
- what is to be delivered, by when, and what is not included;
- the price or the way it is calculated, and the payment terms.

Never invent a price, a date or a reference customer. Mark what is still open as **[to confirm: …]**.

## Sections
1. **Summary** (five lines at most): the client's problem, what you will do about it, the result, the price, the next step.
2. **Your situation**: the problem and what it costs, in the client's terms.
3. **What we will do**: phases or packages, each with its deliverable.
4. **Scope**: two lists, "Included" and "Not included". The second one prevents most disputes.
5. **Timeline**: a table of milestone, date and who has to act. Include the client's own tasks.
6. **Price**: a table of items, with the sum, taxes and the date until which the offer holds.
7. **Terms**: payment, changes of scope, cancellation. Use the owner's standing terms if the workspace has them.
8. **Next step**: one action, with a date.

## A statement of work also has
Acceptance criteria for each deliverable that a third person could check, and how changes are requested and priced.

## Before handing over
Check that the sums add up, that each promise in the summary stands in the scope, and that the client's name is spelled the same everywhere.`;

/**
 * The order does the work here: state and decision come first, so a reader who stops after three
 * sentences still knows what is asked of them. A section with nothing to say is dropped, which
 * means the numbers 1 to 5 give a sequence and not a fixed set of headings. The example at the end
 * follows the rules above it: three sentences that hold the delay in plain words, its cause, the
 * budget and a decision with a deadline. Agents read rules and example together, so a change to
 * one needs a matching change to the other, or the two will pull apart.
 */
export const businessReports = `## When to use
For status, project and executive reports: someone with little time has to know where things stand and what is asked of them.

## Structure
1. **Bottom line** (first, two or three sentences): the state, the most important change since the last report, and the decision that is needed, if any.
2. **Metrics**: a table of measure, now, before, target, and a word for the state (on track, at risk, off track). Five rows at most.
3. **Done** since the last report: results, not activities.
4. **Risks and problems**: each with its effect, who deals with it, and by when.
5. **Next**: three to five steps, each with an owner and a date.

Leave out a section that would be empty. Never fill one with words.

## Rules
- Every number names its source and period. A number without a comparison says nothing: give the earlier value or the target.
- Say bad news in the first paragraph and in plain words. "Two weeks late", not "experiencing schedule challenges".
- Separate what is known from what is assumed.
- One page for an executive. Details go in an appendix.
- If data is missing, say which and who can supply it. Do not estimate without saying so.

## Example of a bottom line
"The shop opens on 14 May, one week late, because the tiles came broken. The budget holds. Please decide by Friday whether we open without the terrace."`;

/**
 * The steps feed one another: the checklist yields the clauses, the rating sorts them, and the
 * output lists them from high to low. Clause numbers and exact quotations let the owner check each
 * remark against the contract. A clause that renews by itself, for instance, ends up in two
 * places: among the flagged clauses, and as a cancellation date for the calendar. The disclaimer
 * at both ends, the lawyer named under the high rating and the ban in the last sentence belong
 * together; without one of them the review could be taken for legal advice. Keep all three when
 * editing.
 */
export const contractReview = `## When to use
When the owner wants to understand a contract before signing it. This is a plain-language reading, **not legal advice**: say so at the beginning and at the end of the review.

## Steps
1. Read the whole text, annexes included. If pages or annexes that it refers to are missing, say so first.
2. Summarize in a table: parties, subject, start and length, price and payment, how it ends, which law applies.
3. Go through the checklist and note the number of every clause that you refer to.
4. Quote the exact words of each clause that you flag, then say in one sentence what they mean for the owner.

## Checklist
- **Renewal**: does it renew by itself? Until when can it be cancelled? Give the date.
- **Ending it**: who may end it, for which reasons, with what notice, and what is still owed then?
- **Money**: price increases, late fees, minimum amounts, deposits.
- **Liability**: is it capped, for whom, and what is left out of the cap?
- **Indemnity**: what does the owner have to pay for that others cause?
- **Exclusivity and competition**: what may the owner no longer do, where and for how long?
- **Ownership**: who owns what is made, and data that is handed over?
- **Changes**: can the other side change terms alone?
- **Disputes**: where, under which law, court or arbitration?

## Rating
- **High**: could cost much money or bind the owner for long. Discuss it with a lawyer before signing.
- **Medium**: unusual or one-sided. Worth negotiating; suggest a wording.
- **Low**: common, good to know.

## Output
The table, the flagged clauses from high to low, questions for the other side, and the dates to put in the calendar. Never say that a contract is safe to sign.`;
