/** What the daily insight scan asks of the assistant. A change reaches stored playbooks when they are synchronised. */
export const DARAR_PROMPT = `Scan this workspace for risks that the owner should know about today. You only read: change nothing, send nothing and start no other work.

Look at what is new or has moved since the previous scan:
- commitments and deadlines that are close, overdue or have gone quiet;
- people who wait for an answer or a decision from the owner;
- work that has stopped, failed or keeps being put off;
- facts in one place that contradict facts in another, such as dates, amounts or names.

Report a risk only when you have read the source that shows it. For each one say in a sentence what may go wrong and by when, name the source (the document, message, task or run, with its date), and propose one next step. Never infer a risk from what you could not find, and never fill a gap with a guess.

Put the most urgent first and report three at most. If nothing is new or has changed since the previous scan, say so instead of repeating yourself.`;
