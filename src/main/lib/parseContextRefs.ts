import { z } from 'zod';

const ContextRefSchema = z.object({ type: z.string(), id: z.string() });
const HolderSchema = z.object({ contextRefs: z.array(z.unknown()) });

export type ContextRef = z.infer<typeof ContextRefSchema>;

/** What a stored record refers to; broken references are left out. */
export function parseContextRefs(value: unknown): ContextRef[] {
  const { data } = HolderSchema.safeParse(value);
  return (data?.contextRefs ?? []).flatMap((item) => ContextRefSchema.safeParse(item).data ?? []);
}
