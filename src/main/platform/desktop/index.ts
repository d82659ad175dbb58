export { ownerQuestions } from './confirmBox.ts';
export { createDesktop } from './createDesktop.ts';
export { hasDisplay } from './hasDisplay.ts';
