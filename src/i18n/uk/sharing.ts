/*
 * Words in Ukrainian how the car's position is passed to other navigation apps, from the one-time
 * Android setup to the running state, together with the system notifications and the car screen.
 * The same sharing state is told in up to three places: briefly under `navShareMore…`, in full
 * under `navShareStatus…` and in the notification under `shareNotice…`. A change to one state
 * therefore usually touches several keys. The English texts are needed only as a type, and
 * `ukrainianTexts` merges this object with its siblings, where keys have to stay unique.
 */
import type { sharingEn } from '../en/sharing';
import type { Translation } from '../placeholders';

/**
 * `navShareStatusSharing` writes the units itself, so {radius} and {age} must be bare numbers: 12
 * and 3 give "радіус похибки 12 м, оновлено 3 с тому". {age} is thus not the ready phrase that
 * `positionUk` expects under the same name. Setup notes quote Android's own menu names, which must
 * match what the phone shows or the user cannot find them. `shareNoticeGps` and `shareNoticeCar`
 * both mean that sharing runs; they differ in whether GPS or the calculated position is sent.
 * `shareNoticeUncertain` means a pause, and `shareNoticeFailed` sends the user to the settings
 * instead of naming an error.
 */
export const sharingUk = {
  // Position sharing with other navigation apps
  navShareTitle: 'Waze і Google Maps',
  navShareMoreOff: 'Вимкнено',
  navShareMoreReady: 'Увімкнено · передає під час поїздок',
  navShareMoreSharing: 'Передаємо позицію авто',
  navShareMoreSetup: 'Завершіть налаштування',
  navShareIntro:
    'Користуйтеся Waze і Google Maps, навіть коли GPS підводить. Під час поїздки з підключеним адаптером вони можуть отримувати позицію авто, яку розраховує цей застосунок, приблизно раз на секунду.',
  navShareSwitch: 'Передавати позицію авто (експериментально)',
  navShareStatusUnavailable: 'Ця версія ще не вміє передавати позицію. Оновіть застосунок.',
  navShareStatusBrowser:
    'Браузер не може передавати позицію іншим застосункам. Це вміє застосунок на телефоні з Android.',
  navShareStatusSetup: 'Виконайте кроки нижче, щоб увімкнути передавання.',
  navShareStatusReady: 'Усе готово. Передавання почнеться під час наступної поїздки.',
  navShareStatusStarting: 'Починаємо передавати…',
  navShareStatusSharing: 'Передаємо позицію: радіус похибки {radius} м, оновлено {age} с тому.',
  navShareStatusUncertain: 'Позиція авто надто неточна. Передавання відновиться, щойно вона уточниться.',
  navShareStatusWaiting: 'Чекаємо на позицію авто.',
  navShareStatusFailed: 'Не вдалося передати позицію: {error}',
  navShareStepsTitle: 'Разове налаштування',
  navShareStepDeveloper: 'Увімкніть параметри розробника',
  navShareStepDeveloperNote:
    'Налаштування → Про телефон → сім разів натисніть «Номер збірки». На Samsung: Відомості про програмне забезпечення → Номер збірки. На Xiaomi: сім разів натисніть версію MIUI або HyperOS.',
  navShareOpenAbout: 'Відкрити «Про телефон»',
  navShareStepMock: 'Виберіть застосунок для фіктивного місцезнаходження',
  navShareStepMockNote:
    'Параметри розробника → «Додаток для фіктивних місцезнаходжень» (Select mock location app) → Vurov.',
  navShareOpenDeveloper: 'Відкрити параметри розробника',
  navShareStepPlay: 'Сервіси Google Play',
  navShareStepPlayMissing:
    'Для передавання позиції потрібні сервіси Google Play, а на цьому телефоні їх немає.',
  navShareOpenWaze: 'Відкрити Waze',
  navShareOpenMaps: 'Відкрити Google Maps',
  navShareCheck: 'Перевірити передану позицію',
  navShareCheckOk: 'Перевірку пройдено: Android отримує розраховану позицію авто.',
  navShareCheckOther:
    'Android не підтверджує розраховану позицію. Перевірте, чи вибрано Vurov як застосунок для фіктивного місцезнаходження.',
  navShareCheckNone: 'Поки не вдається перевірити передавання. Спробуйте за кілька секунд.',
  navShareHowTitle: 'Корисно знати',
  navShareHowOpenFirst:
    'Відкрийте цей застосунок, перш ніж рушати. Передавання почнеться автоматично, коли двигун запрацює, а адаптер підключиться. Після цього можна перейти у Waze чи Google Maps.',
  navShareHowEnd: 'Коли поїздка завершиться, інші застосунки знову користуватимуться GPS телефона.',
  navShareHowFrozen:
    'Якщо точка у Waze завмерла, поверніться в цей застосунок. Можливо, Android закрив його під час поїздки. Щойно ви його відкриєте, Waze знову отримає доступ до GPS телефона.',
  navShareHowDevOptions:
    'Поки параметри розробника ввімкнено, деякі банківські й державні застосунки можуть не працювати.',
  navShareHowTaxi:
    'Застосунки для водіїв таксі й кур’єрів можуть не приймати позицію, яку передає інший застосунок.',

  // System notifications
  tripNotificationGps: 'Увімкніть GPS',
  tripNotificationTitle: 'Стежимо за поїздкою',
  tripNotificationText: 'Натисніть, щоб відкрити мапу.',
  tripNotificationChannel: 'Поїздка триває',
  shareNotificationTitle: 'Передаємо позицію авто',
  shareNoticeGps: 'GPS надійний. Передаємо позицію у Waze і Google Maps.',
  shareNoticeCar: 'GPS ненадійний. Передаємо розраховану позицію у Waze і Google Maps.',
  shareNoticeUncertain: 'Позиція авто надто неточна. Передавання призупинено.',
  shareNoticeWaiting: 'Чекаємо на позицію авто.',
  shareNoticeFailed: 'Не вдається передати позицію авто. Натисніть, щоб перевірити налаштування.',
  updateNoticeTitle: 'Оновлення застосунку готове',
  updateNoticeText:
    'Нова версія застосунку готова. Натисніть, щоб установити її. Найкраще зробити це до наступної поїздки.',
  updateNoticeChannel: 'Оновлення застосунку',

  // Car screen
  carDestinations: 'Куди їхати',
  carNoDestinations: 'Збережених місць і недавніх поїздок ще немає.',
  carSearch: 'Пошук',
  carNotification: 'Стежить за позицією авто, навіть коли в Android Auto відкрито інший застосунок.',
  carLocationNeeded: 'Коли це буде безпечно, дозвольте доступ на телефоні.',
  carAllowLocation: 'Дозволити доступ',
  carCheckPhone: 'Беріть телефон, лише коли це безпечно.',
  carRoutes: 'Маршрути',
  carThisRoute: 'Цей маршрут',
  carHeldTitle: 'Без адаптера',
  carHeldSetPosition: 'Зупиніться і вкажіть свою позицію на телефоні.',
  carHeldFollow: 'Їдьте точно за маршрутом.',
  carHeldAgree: 'Їхати за маршрутом',
  carPlayLocationNeeded: 'Без доступу до місцезнаходження показати позицію авто неможливо.',
  carPlayHeldNoPosition: 'Позицію авто ще не вказано.',
  carNoMapTitle: 'Немає офлайн-мапи',
  carNoMap: 'Для маршрутів і пошуку потрібен завантажений регіон.',
  carPlayNoRoadGraph: 'Мапу цього регіону не завантажено.',
} as const satisfies Translation<typeof sharingEn>;
