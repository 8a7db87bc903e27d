/*
 * Turns numbers said in words into figures and compares the whole text, so a change beside the
 * number shows as well. Half of the point is what stays: a number whose words don't fit together,
 * or whose meaning the words around it leave open, must come back as it was. Dates, times, phone
 * numbers and the labels before numbers go through the same function.
 */
#include "text/cleanup/numbers.h"

#include <gtest/gtest.h>

namespace quillvox::cleanup {
namespace {

TEST(Numbers, FiguresOnlyWhereTheMeaningIsClear) {
  // Worked out: 999 × 1000000 + 999 × 1000 + 1 makes 999999001, and "три целых пять сотых" is 3 +
  // 5/100, written 3,05. A line break keeps "five" from "meters". "inn" becomes ИНН behind "ИП"
  // despite the stops of the initials, but not where a sentence has ended in between.
  const std::pair<const char*, const char*> cases[] = {
      {"two hundred and five dollars", "$205"},
      {"one thousand and five dollars, please", "$1005, please"},
      {"nine hundred ninety nine million nine hundred ninety nine thousand one euros",
       "€999999001"},
      {"два миллиона триста тысяч рублей", "2300000 ₽"},
      {"five hundred zero dollars", "five hundred zero dollars"},
      {"a hundred and five dollars", "a hundred and five dollars"},
      {"one point five million dollars", "one point five million dollars"},
      {"it grew by ten percent in two years", "it grew by 10% in two years"},
      {"три целых пять сотых процента", "3,05%"},
      {"five\nmeters", "five\nmeters"},
      {"The Twenty-Five dollars are in euros", "The $25 are in euros"},
      {"Meet me At Five tomorrow", "Meet me At 5 tomorrow"},
      {"We meet at five. Or at six", "We meet at 5. Or at six"},
      {"We meet at five people's homes", "We meet at five people's homes"},
      {"встреча в двадцать три у входа", "встреча в 23 у входа"},
      {"с первого мая", "с первого мая"},
      {"двадцать четвертого мая", "24 мая"},
      {"at five am on june first", "at 5:00 AM on June 1"},
      {"phone +44 (0) 20 7946 0958", "phone +44 (0) 20 7946 0958"},
      {"телефон: +7 912 345 67 89", "телефон: +7 (912) 345-67-89"},
      {"телефон (8 912) 345 67 89", "телефон (8 912) 345 67 89"},
      {"phone 8 495 123 45 67, 5 people", "phone 8 495 123 45 67, 5 people"},
      {"счет на оплату номер 7", "счет на оплату № 7"},
      {"ИП И. И. Иванов inn 7701234567", "ИП И. И. Иванов ИНН 7701234567"},
      {"ООО Ромашка. Купи inn 7701234567", "ООО Ромашка. Купи inn 7701234567"},
      {"почтовый адрес: 123 456", "почтовый адрес: 123456"},
      {"phone", "phone"},
      {"телефон плюс", "телефон плюс"},
      {"", ""},
  };
  for (const auto& [text, result] : cases) EXPECT_EQ(convert_spoken_numbers(text), result);
}

}  // namespace
}  // namespace quillvox::cleanup
