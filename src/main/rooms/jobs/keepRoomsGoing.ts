import { eventBus, type DomainEvent } from '#main/lib/index.ts';
import { checkHeldRoom } from './background/schedule.ts';
import { knowRoomBudget } from './budget/budgetHolds.ts';
import { knowWhatJobsLack, resumeHeldJob } from './jobHolds.ts';

/** Takes the work of rooms up again when what held it has gone. Answers what stops that. */
export function keepRoomsGoing(): () => void {
  const forget = [knowRoomBudget(), knowWhatJobsLack()];
  const goOn = ({ kind, workId, since }: DomainEvent<'work.released'>) => {
    if (kind === 'room_checks') checkHeldRoom(workId);
    if (kind === 'room_job') void resumeHeldJob(workId, since);
  };
  eventBus.on('work.released', goOn);
  return () => {
    eventBus.off('work.released', goOn);
    forget.forEach((each) => each());
  };
}
