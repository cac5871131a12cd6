/** Stands in every question that comes before media are deleted from this device. */
export const ONLY_COPIES =
  "Фото, видео и голосовые удалятся с этого телефона. На сервере их нет: вернуть можно только из резервной копии."
