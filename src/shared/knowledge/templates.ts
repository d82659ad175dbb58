/*
 * Holds ready-made Markdown outlines for knowledge documents, with blanks in square brackets for
 * the owner to fill in, and finds one by its id. The outlines are constant data, filed under the
 * knowledge domains, and a domain may have several. Their blanks are plain text, so what counts as
 * one is decided by the pattern in `domains.ts`, and wording here has to keep to it. The import is
 * of a type alone and leaves no dependency at run time.
 */
import type { KnowledgeDomainId } from './domains.ts';

export interface KnowledgeTemplate {
  /**
   * Must be unique, which the type cannot check: of two equal ids, only the earlier template is
   * ever found.
   */
  id: string;
  /** The title of a document made from it. */
  filename: string;
  /**
   * Typed by the ids of `KNOWLEDGE_DOMAINS`, so renaming a domain there stops this list from
   * compiling until it follows.
   */
  domain: KnowledgeDomainId;
  /** Markdown, whose blanks `hasPlaceholders` recognises. */
  content: string;
}

/**
 * A new blank must open with a word that the pattern knows, in either case: "[Enter the price"
 * counts, while "[Price]" would pass for finished text. Keep a blank on one line and within 80
 * characters, brackets included, or `firstPlaceholder` returns it cut short.
 */
export const KNOWLEDGE_TEMPLATES: readonly KnowledgeTemplate[] = [
  {
    id: 'company-overview',
    filename: 'Company overview',
    domain: 'organization',
    content: `# Company overview

## Who we are

- Name: [Your company's name]
- Where we work: [List the places that you serve]
- Opening hours: [e.g. Monday to Friday, 8 to 5]

## What we do

[Describe what you sell, and to whom, in two sentences]

## Why customers choose us

[List two or three things that you do better than others]`,
  },
  {
    id: 'team-and-roles',
    filename: 'Team and roles',
    domain: 'organization',
    content: `# Team and roles

## People

| Name | Looks after | Best reached by |
| --- | --- | --- |
| [Name of the person] | [Describe their work] | [e.g. phone before noon] |

## Who decides what

- Prices and discounts: [Name of the person]
- Purchases above [enter an amount]: [Name of the person]

## Outside help

[List your accountant, lawyer, insurer and others]`,
  },
  {
    id: 'goals-and-priorities',
    filename: 'Goals and priorities',
    domain: 'strategy',
    content: `# Goals and priorities

## Where we are going

[Describe the business as you want it in three years]

## This year

1. [Your first goal, with a number and a date]
2. [Your second goal]

## What we say no to

[List the work and the customers that do not suit you, and why]`,
  },
  {
    id: 'how-we-work',
    filename: 'How we work',
    domain: 'processes',
    content: `# How we work

## From enquiry to payment

1. We answer an enquiry within [e.g. one working day].
2. [Describe how a quote is made and who checks it]
3. [Describe how the work is delivered]
4. Invoices are due after [enter the number of days].

## When something goes wrong

[Describe how complaints, refunds and late payments are handled]

## Regular reviews

[List what is looked at every week and every month]`,
  },
  {
    id: 'products-and-prices',
    filename: 'Products and prices',
    domain: 'domain_knowledge',
    content: `# Products and prices

## What we offer

| Product or service | Price | Lead time |
| --- | --- | --- |
| [Name of the product] | [Enter the price and its unit] | [e.g. five working days] |

## Terms

[Specify discounts, minimum orders and guarantees]

## Words of our trade

[List terms that an outsider would get wrong, with their meaning]`,
  },
  {
    id: 'market-and-competitors',
    filename: 'Market and competitors',
    domain: 'external_intelligence',
    content: `# Market and competitors

## Competitors

| Name | Strong at | Why customers choose us instead |
| --- | --- | --- |
| [Name of the competitor] | [Describe their strength] | [Describe your edge] |

## Our market

[Describe who buys, in which seasons, and what is changing]

## Rules that we must follow

[List licenses, permits and regulations, and when each is renewed]`,
  },
];

/**
 * Undefined for an unknown id. The result is the shared entry itself, not a copy, so changing it
 * would change the template for every later caller.
 */
export const getTemplateById = (id: string): KnowledgeTemplate | undefined =>
  KNOWLEDGE_TEMPLATES.find((template) => template.id === id);
