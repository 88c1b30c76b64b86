import { registerComponent, registerTask } from '../platform/tasks';
import { CarHeadUnit } from './CarHeadUnit';
import { CarMapRoot } from './CarMap';
import { CAR_SESSION_TASK, carSessionTask, listenForCarPlay } from './runCarScreen';

// Cars ask for the app at any time, with the phone's screens or without.
registerTask(CAR_SESSION_TASK, carSessionTask);
registerComponent('CarMap', CarMapRoot);
registerComponent('CarHeadUnit', CarHeadUnit);
listenForCarPlay();
