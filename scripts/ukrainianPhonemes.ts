/**
 * Words that the synthesizer stresses or reads wrongly, in its own phonemes: `espeak-ng -v uk -x WORD` shows how it
 * would say a word, with ' before the stressed vowel.
 */
export const UKRAINIAN_PHONEMES: Readonly<Record<string, string>> = {
  'з’їзд': "zj'izd",
  знаками: "zn'Akami",
  їдьте: "j'idte",
  камера: "k'Amira",
  кілометр: "kilVm'et@-r",
  кілометра: "kilVm'et@-ra",
  кілометри: "kilVm'et@-ri",
  ліворуч: "liv'orutS;",
  один: "Vd'in",
  перебудовано: "piribud'ovanV",
  півтора: "pivtVr'A",
  поверніть: "pVvern'it",
  покажіть: "pVkaZ'it",
  праворуч: "p@-rav'orutS;",
  прибули: "p@-ribul'i",
  // The apostrophe would end in a pause.
  'п’ятдесят': "pjatdis'jat",
  'п’ятий': "p'jatij",
  'п’ятсот': "pjats'ot",
  розверніться: "@-rVzvern'itsja",
  стоїть: "stVj'it",
  швидкості: "Sw'idkVsti",
  швидкість: "Sw'idkist",
};
