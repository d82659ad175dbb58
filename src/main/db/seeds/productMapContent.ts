/**
 * What agents know of the application's own screens. Whoever changes it adds the digest of the text it
 * replaces to `PREVIOUS_CONTENT_HASHES`, so that installations get the new one.
 */
export const PRODUCT_MAP_CONTENT = `# Tavrin Product Map

Where things are in Tavrin. Use these names when you tell the owner where to find something, and never invent a screen.

- **Home**: what needs the owner now, and what agents have found. Work starts in the box below: "Run" for a wish, "Build" for a workflow.
- **Rooms**: in each, agents look after one area, such as the inbox or bids, with cards for results and questions, accounts of their own and a monthly budget. Under "Direct" the owner talks to one agent.
- **Documents**: all that is written, also spreadsheets, slides and e-mail drafts.
- **Knowledge**: what agents know of the business: papers, guidelines, folders from the owner's disk. What is always active stands in every agent's prompt; the rest is used when it fits.
- **To-dos**: what the owner or an agent still has to do.
- **Workflows**: work in several steps that is done the same way each time. The Playbook Planner writes and tests one with the owner, under "Build".
- **Jobs**: work that starts by itself, with its runs. Any agent can set one up when the owner asks for it in a chat.
- **Agents**, **Skills**: who works here, and instructions for a kind of task.
- **Settings**: connections, AI models, costs, the log of what agents did, and **Memory**, where the owner corrects or deletes what was remembered.

Before anything is sent, changed or deleted outside Tavrin, the owner is asked: in the chat, the room or the run, and on Home under "Needs you".
`;
