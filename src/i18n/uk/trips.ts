/*
 * Words in Ukrainian the recording of trips, the list of recorded logs, and their upload and
 * storage on the phone. The upload texts follow the user's path: enter a code, see it checked,
 * agree under a name, then watch the queue being sent. The texts before consent say what a log
 * contains and where it goes, so they must keep up with any change in what is recorded or sent.
 * The English object is imported as a type, for the compile-time check at the end.
 */
import type { tripsEn } from '../en/trips';
import type { Translation } from '../placeholders';

/**
 * `recordingTimesNote` speaks of the first and the second setting, meaning `parkedTimeout` and
 * `lingerTime`, so it is right only while they are shown in that order; its \n\n parts the two
 * paragraphs. {name} is a person's name in `tripUploadConfirmTitle` but the thing being sent in
 * `tripUploadSending`. A code of the wrong shape, a refused code, no connection and a server error
 * have separate texts because the user must act differently on each. By the 3–25 MB in
 * `tripStorageNote`, a limit of 500 MB holds about 20 to 166 trips.
 */
export const tripsUk = {
  // Recorder
  tripRecorder: 'Запис поїздок',
  recorderState: 'Стан',
  tripId: 'Поїздка',
  tripDuration: 'Тривалість',
  fileSize: 'Розмір файлу',
  startReason: 'Причина початку',
  startManualTrip: 'Почати поїздку вручну',
  stopTrip: 'Завершити поїздку',
  addMarker: 'Додати позначку',
  parkedTimeout: 'Завершувати поїздку після стоянки з вимкненим двигуном',
  lingerTime: 'Чекати на наступну поїздку',
  recordingTimesNote:
    'Перше налаштування визначає, скільки авто має простояти з вимкненим двигуном або запалюванням, щоб поїздка завершилася. Коротші зупинки залишаються частиною тієї самої поїздки.\n\nДруге визначає, скільки застосунок чекає на автоматичний початок наступної поїздки. Потім він вимикає GPS, і система може призупинити застосунок.',

  // List of logs
  freeSpace: 'Вільне місце',
  shareAll: 'Поділитися всіма',
  archiving: 'Пакуємо…',
  deleteAll: 'Видалити всі',
  incomplete: 'Не завершено',
  noTrips: 'На цьому телефоні немає журналів',
  tripsOnPhone: 'На цьому телефоні',
  tripsSentAway: 'Надіслано розробнику',
  recording: 'Триває запис',
  tripsHint: 'Журнали — це файли ULog. Відкривайте їх у PlotJuggler або Foxglove.',

  // Upload and storage
  tripUpload: 'Надсилання журналів поїздок',
  tripUploadAbout:
    'Тестувальники можуть надсилати журнали поїздок розробнику. У журналі є VIN авто, GPS-трек поїздки й дані датчиків телефона. Він потрапляє лише в приватне сховище розробника й лише за особистим кодом від нього. Ви будь-коли можете попросити видалити свої журнали.',
  tripUploadCode: 'Код від розробника',
  tripUploadConnect: 'Увімкнути надсилання',
  tripUploadChecking: 'Перевіряємо…',
  tripUploadMalformed: 'Код — це три короткі слова, як-от dufer-mokav-tinez.',
  tripUploadRejected: 'Цей код недійсний. Уточніть його в розробника.',
  tripUploadOffline: 'Не вдалося зв’язатися із сервером. Спробуйте, коли буде інтернет.',
  tripUploadServerError: 'Сервер повідомив про помилку. Спробуйте пізніше.',
  tripUploadConfirmTitle: 'Надсилати журнали поїздок від імені {name}?',
  tripUploadConfirmBody:
    'Кожна завершена поїздка потраплятиме в приватне сховище розробника під цим іменем: GPS-трек, дані датчиків телефона, VIN і швидкість авто. Надіслані журнали видаляються з цього телефона. Вимкнути надсилання можна тут будь-коли.',
  tripUploadConfirmYes: 'Надсилати журнали',
  tripUploadAs: 'Від імені',
  tripUploadSent: 'Надіслано',
  tripUploadWaiting: 'У черзі',
  tripUploadWifiOnly: 'Лише через Wi-Fi',
  tripUploadNow: 'Надіслати зараз',
  tripUploadOff: 'Вимкнути надсилання',
  tripUploadIdle: 'Усе надіслано.',
  tripUploadSending: 'Надсилаємо {name}…',
  tripUploadWaitingWifi: 'Чекаємо на Wi-Fi.',
  tripUploadNoNetwork: 'Немає мережі: надішлемо, коли з’явиться.',
  tripUploadCodeRevoked: 'Розробник вимкнув цей код. Введіть новий, щоб надсилати далі.',
  tripUploadFailed: 'Не вдалося надіслати ({error}). Спробуємо пізніше.',
  tripUploadRefused: 'Не прийнято: {error}',
  tripUploaded: 'надіслано',
  tripStorage: 'Журнали поїздок на цьому телефоні',
  tripStorageLimit: 'Зберігати до',
  tripStorageUsed: 'Зайнято зараз',
  tripStorageNote:
    'Коли журнали займають більше, видаляються найстаріші. Одна поїздка — це 3–25 МБ. Журнали, що чекають на надсилання, зберігаються, доки їх не надіслано.',
  tripUploadDeleted: 'Надіслані журнали видаляються з цього телефона.',
} as const satisfies Translation<typeof tripsEn>;
