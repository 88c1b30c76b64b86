export { LessonScreen as default } from '../../components/guide/LessonScreen';
