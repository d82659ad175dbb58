/**
 * What agents know of the application's own screens. Whoever changes it adds the digest of the text it
 * replaces to `PREVIOUS_CONTENT_HASHES`, so that installations get the new one.
 */
export const PRODUCT_MAP_CONTENT = `# Tavrin Product Map

Where things are in Tavrin. Use these names when you tell the owner where to find something, and never invent a screen.

## Home

The first screen. It shows what needs the owner now: questions and approvals that an agent waits for, results of the rooms, and briefings that runs have written. The Home feed is where a workflow's findings appear when it has no other destination. A chat can be started here.

## Rooms

A room is where agents work on one area of the business, such as the inbox or bids. Each room shows its requests, its cards with results, drafts and questions, and its settings: the work it does by itself, the accounts it may use and its monthly budget. The owner can also talk to one agent directly.

## Workflows and jobs

A workflow describes recurring work. The owner makes one by talking to the Playbook Planner, and can run it by hand, on a schedule or from a webhook. Jobs lists the work that repeats, with its next and its latest runs. A run's own page shows each step, what it produced and what it cost.

## Approvals

An agent stops before it sends, changes or deletes something outside Tavrin and asks. The question appears where the work happens, in the chat, the room or the run, and on Home. Nothing leaves until the owner has approved it.

## To-dos

What the owner or an agent still has to do, with a due date and whoever is to do it.

## Documents

Everything that is written: documents, reports, notes, spreadsheets, slides and e-mail drafts. A workflow can save its result here.

## Knowledge

What agents know about the business: documents with facts and guidelines, folders from the owner's disk, people and companies, and what Tavrin has learned from the owner's corrections. A document that is always active is part of every agent's context; others are used when they matter. Skills are instructions for a kind of task.

## Agents

The agents, with their role, their permissions, their tools and their knowledge. The Agent Builder helps the owner to design a new one.

## Settings

Connections to other services, AI models and their costs, memory, and the log of what agents have done.
`;
