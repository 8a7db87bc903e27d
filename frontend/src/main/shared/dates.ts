/** Day and time, in the language of the interface. */
export const dateAndTime = (time: string) =>
  new Intl.DateTimeFormat(document.documentElement.lang, {
    day: "numeric",
    month: "long",
    hour: "2-digit",
    minute: "2-digit",
  }).format(new Date(time));
