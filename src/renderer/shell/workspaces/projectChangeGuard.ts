/** Answers whether the workspace may change now; it may ask the owner first. */
type ProjectChangeGuard = () => boolean | Promise<boolean>;

let guard: ProjectChangeGuard | null = null;
let underWay = false;
let confirmed = false;

/** For a screen that must be asked before another workspace opens. The returned function takes it back. */
export function registerProjectChangeGuard(next: ProjectChangeGuard): () => void {
  guard = next;
  return () => {
    if (guard === next) guard = null;
  };
}

/** While the workspace changes after the guard agreed: nobody needs to ask a second time. */
export const isProjectChangeConfirmed = (): boolean => confirmed;

/** Runs what opens another workspace, unless the guard declines or another change is under way. */
export async function changeProject(action: () => void | Promise<void>): Promise<void> {
  if (underWay) return;
  underWay = true;
  try {
    if (guard && !(await guard())) return;
    confirmed = true;
    await action();
  } finally {
    confirmed = false;
    underWay = false;
  }
}
