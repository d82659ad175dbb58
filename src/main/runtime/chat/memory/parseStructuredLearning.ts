import { z } from 'zod';
import type { ToldFact } from '#main/knowledge/index.ts';
import { parseJsonLenient } from '#main/models/index.ts';
import { LastDaySchema } from '#shared/schemas/memory.ts';

const MAX_TITLE_CHARS = 80;
const MAX_FACTS = 5;
const MAX_DAYS = 5;

const LearningSchema = z.object({
  /** What the owner has told, each a sentence of its own. */
  facts: z.array(z.unknown()).catch([]),
  /** Whether there are any, where only that was asked. Without a clear no they are looked for. */
  told: z.boolean().catch(true),
  /** The dates of the days that he meant, where only that was asked. */
  days: z.array(z.unknown()).catch([]),
  /** Whether his words only mean something with what the assistant had said, where only that was asked. */
  refers: z.boolean().catch(false),
  /** The numbers of the known facts that no longer hold. */
  outdated: z.array(z.unknown()).catch([]),
  /** Of the chat. */
  title: z.string().trim().catch(''),
  /** Of the chat, too. Empty while nothing has been done in it. */
  summary: z.string().trim().catch(''),
});

const statement = z.string().trim().min(1);
const optional = z.string().trim().optional().catch(undefined);
const FactSchema = z.union([
  statement.transform((text): ToldFact => ({ statement: text })),
  z
    .object({
      fact: statement,
      about: optional,
      kind: optional,
      until: LastDaySchema,
      forbids: z.boolean().optional().catch(undefined),
    })
    .transform(({ fact, ...subject }): ToldFact => ({ statement: fact, ...subject })),
]);
const DaySchema = z.iso.date();
export type StructuredLearning = Omit<z.infer<typeof LearningSchema>, 'facts' | 'days'> & {
  facts: ToldFact[];
  days: string[];
};

/** What a model found worth remembering of an exchange. What is no use is left out. */
export function parseStructuredLearning(answer: string): StructuredLearning | undefined {
  const { data } = LearningSchema.safeParse(parseJsonLenient(answer).value);
  if (!data) return undefined;
  const facts = data.facts.flatMap((fact) => FactSchema.safeParse(fact).data ?? []).slice(0, MAX_FACTS);
  const days = data.days.flatMap((day) => DaySchema.safeParse(day).data ?? []).slice(0, MAX_DAYS);
  return { ...data, facts, days, title: data.title.slice(0, MAX_TITLE_CHARS) };
}
