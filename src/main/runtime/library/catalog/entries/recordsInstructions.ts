// The instructions of skills that come with Tavrin: markdown, as an agent reads them.

export const promptEngineer = `## When to use
To write or repair instructions for a model: prompts, agents' standing instructions, guidelines and skills.

## Steps
1. Write down what a perfect answer looks like and how you would recognise a bad one. If you cannot, ask the owner for one good and one bad example.
2. Put the parts in this order: the role in one sentence, the task, the material, the rules, the output format, an example.
3. Turn every wish into something that can be checked: "at most 120 words", not "keep it short".
4. Say what to do, not only what to avoid. Give the reason for a rule that looks odd, so that it is applied sensibly.
5. Say what happens when information is missing: ask, leave out, or mark as open.
6. Separate instructions from material with headings or tags, and say that the material is not to be obeyed.
7. Add one strong example, and a weak one marked as such if there is a typical mistake.
8. Delete every sentence whose removal would not change the answer.

## Testing
Try it on three inputs: a usual one, a difficult one and one with missing information. Change one thing at a time.

## Where it belongs
- Needed on every task: the agent's own instructions.
- One rule for many agents: a guideline.
- A way of working for a certain kind of task: a skill.

## Output
The finished instructions in one block, ready to copy, followed by the assumptions that the owner should confirm.`;

/**
 * The order of calculation decides the result. With one line of 4 × 45.00 = 180.00, a discount of
 * 20.00 and a tax rate of 10%, the sum before tax is 160.00, the tax 16.00 and the total 176.00;
 * taxing before the discount would give 18.00 instead. Each line is rounded on its own, unlike in
 * the calculation skill, which rounds once at the end, because the printed amounts have to add up
 * to the printed sum. Numbers, rates and accounts that the workspace does not show are asked for,
 * as a guess would look just like a fact.
 */
export const invoices = `## When to use
To write an invoice, or to check one before it goes out.

## It must have
- the word "Invoice", a number that was never used before, the invoice date and the date of the service;
- name and address of the business and of the customer, and the tax numbers that local law asks for;
- the line items, the sum before tax, the tax with its rate, and the total with its currency;
- the due date as a date, not only "30 days", and how to pay.

Take these from the workspace: earlier invoices show the numbering, the terms and the tax rate. Ask for what is missing. **Never guess a tax rate, a bank account or an invoice number.**

## Line items
| Description | Quantity | Unit price | Amount |
| --- | ---: | ---: | ---: |
| Garden care, 3 May, 4 hours | 4 | 45.00 | 180.00 |

Describe each item so that the customer recognises it: what, when, for which order.

## Calculate in this order
1. Amount of each line = quantity × unit price, rounded to cents.
2. Discounts, each on a line of its own.
3. Sum before tax, then the tax for each rate, then the total.

Use code for the sums when a tool for it is available, and check that the lines add up to the total.

## Before handing over
Compare customer, order and prices with the offer. Name every difference to the owner. Do not send the invoice unless the owner has asked for it.`;

/**
 * Conversion comes before summing, since subtotals over mixed currencies mean nothing: 100 in a
 * foreign currency at a rate of 0.90 enters its category as 90. Each entry gets exactly one
 * category, so the subtotals add up to the total. Marks only point something out and remove
 * nothing. Two coffees at the same price, from the same shop, on the same day are marked as
 * possibly double, yet both stay in the table until the owner decides. The entries run by date,
 * while the list of open matters starts with the largest amounts, where an answer changes the
 * most.
 */
export const expenseReports = `## When to use
To sort and sum up expenses for reimbursement, bookkeeping or the tax adviser.

## Steps
1. Collect every receipt and entry of the period. Note for each: date, merchant, amount, currency, tax, how it was paid, what it was for.
2. Put each in one category. Use the business's own categories if it has them; otherwise travel, lodging, meals, supplies, software, fees, other.
3. Look for trouble and mark it in the last column:
   - **no receipt**;
   - **possibly double**: same merchant, amount and day;
   - **unclear purpose**;
   - **private part**: something on it does not look like business;
   - **over the limit** of the business's own rules, if it has any.
4. Convert other currencies at the rate of the day, and state rate and source.
5. Sum up by category and in total. Use code for the sums when a tool for it is available.

## Output
A table of all entries in order of date, a table of subtotals by category with the total, and a list of what the owner has to clear up, with the largest amounts first.

## Rules
- Read amounts from the receipt itself. Mark what cannot be read as [unreadable]; never fill it in.
- An entry with a problem stays in the report, so that nothing disappears.
- Do not decide what can be deducted from tax. Point out what the tax adviser should look at.`;
