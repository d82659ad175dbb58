/** Says why a purchase must not be made as its input stands; undefined when it may. */
type PurchaseCheck = (input: Record<string, unknown>) => Promise<string | undefined>;

/** Undefined for a tool that it does not know. */
type FindCheck = (connectionId: string, toolName: string) => PurchaseCheck | undefined;

const finders = new Set<FindCheck>();

/** For calls that spend money: asked before the owner is, and again before the call leaves. */
export function registerPurchaseCheck(find: FindCheck): () => void {
  finders.add(find);
  return () => void finders.delete(find);
}

export function purchaseCheckOf(connectionId: string, toolName: string): PurchaseCheck {
  const checks = [...finders].flatMap((find) => find(connectionId, toolName) ?? []);
  return async (input) => {
    for (const check of checks) {
      const refusal = await check(input);
      if (refusal) return refusal;
    }
    return undefined;
  };
}
